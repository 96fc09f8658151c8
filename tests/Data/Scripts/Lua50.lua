-- What Lua 5.0 compiles in other ways than later ones. Lua 5.0.3 has made Lua50.lub of it, with the sizes of a 32-bit
-- machine and float numbers, and Lua50Wide.lub with those of a 64-bit machine and doubles.
result = ""
local function add(...)
    for i = 1, arg.n do result = result .. tostring(arg[i]) .. " " end
end

-- Lists are filled in groups. Operands can name more constants.
local t = {
    1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28,
    29, 30, 31, 32, 33, 34, 35, 36, 37, 38, 39, 40, 41, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51, 52, 53, 54,
    55, 56, 57, 58, 59, 60, 61, 62, 63, 64, 65, 66, 67, 68, 69, 70, 71, 72, 73, 74, 75, 76, 77, 78, 79, 80,
    81, 82, 83, 84, 85, 86, 87, 88, 89, 90, 91, 92, 93, 94, 95, 96, 97, 98, 99, 100, 101, 102, 103, 104,
    105, 106, 107, 108, 109, 110, 111, 112, 113, 114, 115, 116, 117, 118, 119, 120, 121, 122, 123, 124, 125,
    126, 127, 128, 129, 130, 131, 132, 133, 134, 135, 136, 137, 138, 139, 140, 141, 142, 143, 144, 145, 146,
    147, 148, 149, 150, 151, 152, 153, 154, 155, 156, 157, 158, 159, 160, 161, 162, 163, 164, 165, 166, 167,
    168, 169, 170, 171, 172, 173, 174, 175, 176, 177, 178, 179, 180, 181, 182, 183, 184, 185, 186, 187, 188,
    189, 190, 191, 192, 193, 194, 195, 196, 197, 198, 199, 200, 201, 202, 203, 204, 205, 206, 207, 208, 209,
    210, 211, 212, 213, 214, 215, 216, 217, 218, 219, 220, 221, 222, 223, 224, 225, 226, 227, 228, 229, 230,
    231, 232, 233, 234, 235, 236, 237, 238, 239, 240, 241, 242, 243, 244, 245, 246, 247, 248, 249, 250,
    unpack({ 7, 8 })
}
add(t[32], t[33], t[250], t[251], t[252], t[253])
t.a, t.b, t.c = 1000 - t[1], t[2] * 2000, t[3] == 3000
add(t.a, t.b, t.c or "no", t.a < 4000 and t.b > 5000)

-- The variables of a loop are the same in every round. Its limits can be texts.
local f = {}
for i = 1, "3" do f[i] = function() return i end end
add(f[1](), f[3]())
local function generate(last, i)
    if i < last then return i + 1, i * 2, i * 3, i * 4 end
end
for i, a, b, c in generate, 3, 0 do f[i] = function() return a end add(i, a, b, c) end
add(f[1]())
for i, v in { "x", "y" } do add(i, v) end
-- All results of one call, though the variables fill more than half of the registers.
local function fill(last, i)
    if i < last then t[1] = i + 1 return unpack(t) end
end
for v1, v2, v3, v4, v5, v6, v7, v8, v9, v10, v11, v12, v13, v14, v15, v16, v17, v18, v19, v20, v21, v22, v23,
    v24, v25, v26, v27, v28, v29, v30, v31, v32, v33, v34, v35, v36, v37, v38, v39, v40, v41, v42, v43, v44,
    v45, v46, v47, v48, v49, v50, v51, v52, v53, v54, v55, v56, v57, v58, v59, v60, v61, v62, v63, v64, v65,
    v66, v67, v68, v69, v70, v71, v72, v73, v74, v75, v76, v77, v78, v79, v80, v81, v82, v83, v84, v85, v86,
    v87, v88, v89, v90, v91, v92, v93, v94, v95, v96, v97, v98, v99, v100, v101, v102, v103, v104, v105,
    v106, v107, v108, v109, v110, v111, v112, v113, v114, v115, v116, v117, v118, v119, v120, v121, v122,
    v123, v124, v125, v126, v127, v128, v129, v130, v131, v132, v133, v134, v135, v136, v137, v138, v139,
    v140, v141, v142, v143, v144, v145, v146, v147, v148, v149, v150
in fill, 2, 0 do add(v1, v150) end
return result
