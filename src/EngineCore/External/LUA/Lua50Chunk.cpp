#include "EngineCore/External/LUA/Lua50Chunk.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string_view>
#include <vector>

#include "EngineCore/External/LUA/Lua50.h"

extern "C" {
#include <lobject.h>
#include <lopcodes.h>
#include <lundump.h>
}

namespace Corvane::EngineCore {

namespace {

/// In the order of Lua 5.0. Its second jump begins the loops that OP_TFORLOOP50 goes on with.
constexpr OpCode kOpCodes[] = {
    OP_MOVE,      OP_LOADK,      OP_LOADBOOL, OP_LOADNIL,   OP_GETUPVAL,   OP_GETGLOBAL, OP_GETTABLE,
    OP_SETGLOBAL, OP_SETUPVAL,   OP_SETTABLE, OP_NEWTABLE,  OP_SELF,       OP_ADD,       OP_SUB,
    OP_MUL,       OP_DIV,        OP_POW,      OP_UNM,       OP_NOT,        OP_CONCAT,    OP_JMP,
    OP_EQ,        OP_LT,         OP_LE,       OP_TESTSET,   OP_CALL,       OP_TAILCALL,  OP_RETURN,
    OP_FORLOOP50, OP_TFORLOOP50, OP_JMP,      OP_SETLIST50, OP_SETLISTO50, OP_CLOSE,     OP_CLOSURE,
};

/// The instructions of one function.
class CodeTranslator {
public:
    explicit CodeTranslator(int stackSize) : m_stackSize(stackSize) {}

    bool Translate(const std::vector<uint32_t>& code) {
        for (const uint32_t instruction : code) {
            m_places.push_back(int(m_code.size()));
            if (!Add(instruction)) return false;
        }
        m_places.push_back(int(m_code.size()));
        return MendJumps();
    }

    const std::vector<Instruction>& GetCode() const { return m_code; }
    /// Where each old instruction begins, as some are several now, and the end.
    const std::vector<int>& GetPlaces() const { return m_places; }

private:
    bool Add(uint32_t instruction) {
        const uint32_t index = instruction & 63;
        if (index >= std::size(kOpCodes)) return false;
        OpCode op = kOpCodes[index];
        const int a = instruction >> 24;
        if (getOpMode(op) != iABC) {
            m_code.push_back(CREATE_ABx(op, a, instruction >> 6 & MAXARG_Bx));
            return true;
        }

        int b = instruction >> 15 & MAXARG_B, c = instruction >> 6 & MAXARG_C;
        if (getBMode(op) == OpArgK) b = ConvertOperand(b, m_stackSize);
        if (getCMode(op) == OpArgK) c = ConvertOperand(c, m_stackSize + 1);
        switch (op) {
            case OP_LOADBOOL:
                c = c != 0;
                break;
            case OP_NEWTABLE: {
                // Room for a list: three bits and their shift. Room for fields: a power of two.
                constexpr int kMaxShift = 26;
                if (b >> 3 > kMaxShift || c > kMaxShift) return false;
                b = luaO_int2fb((b & 7) << (b >> 3));
                c = c > 0 ? luaO_int2fb(1 << c) : 0;
                break;
            }
            case OP_TESTSET:
                if (a != b) break;
                op = OP_TEST;
                b = 0;
                break;
            case OP_TFORLOOP50:
                ++c;
                break;
            default:
                break;
        }
        m_code.push_back(CREATE_ABC(op, a, b, c));
        return true;
    }

    /// An operand can name six constants less than in Lua 5.0. They are put into a register first.
    int ConvertOperand(int operand, int freeRegister) {
        constexpr int kFirstConstant = 250;
        if (operand < kFirstConstant) return operand;
        const int constant = operand - kFirstConstant;
        if (constant <= MAXINDEXRK) return RKASK(constant);
        m_code.push_back(CREATE_ABx(OP_LOADK, freeRegister, constant));
        return freeRegister;
    }

    bool MendJumps() {
        const int count = int(m_places.size()) - 1;
        for (int i = 0; i < count; ++i) {
            const int next = m_places[i + 1];
            Instruction& instruction = m_code[next - 1];
            if (getOpMode(GET_OPCODE(instruction)) != iAsBx) continue;
            const int target = i + 1 + GETARG_sBx(instruction);
            if (target < 0 || target >= count || std::abs(m_places[target] - next) > MAXARG_sBx) return false;
            SETARG_sBx(instruction, m_places[target] - next);
        }
        return true;
    }

    const int m_stackSize;
    std::vector<Instruction> m_code;
    std::vector<int> m_places;
};

/// Reads a chunk from its beginning to its end. What isn't there is read as zeros.
class ChunkTranslator {
public:
    ChunkTranslator(const void* data, size_t size) : m_data(static_cast<const char*>(data), size) {}

    bool Translate(std::string& result) {
        if (!ReadHeader()) return false;
        char header[LUAC_HEADERSIZE];
        luaU_header(header);
        result.assign(header, sizeof(header));
        return TranslateFunction(result) && !m_isDamaged && m_data.empty();
    }

private:
    struct Variable {
        std::string name;
        uint32_t start, end;
    };

    bool ReadHeader() {
        constexpr std::string_view kBeginning = LUA_SIGNATURE "\x50\x01\x04", kFields = "\x06\x08\x09\x09";
        if (ReadBytes(kBeginning.size()) != kBeginning) return false;
        m_sizeWidth = ReadWidth();
        m_instructionWidth = ReadWidth();
        if (ReadBytes(kFields.size()) != kFields) return false;
        m_numberWidth = ReadWidth();
        // Every chunk has this one, which tells what numbers look like.
        return ReadNumber() == 31415926.5358979f && !m_isDamaged;
    }

    bool TranslateFunction(std::string& result, int depth = 0) {
        if (depth >= LUAI_MAXCCALLS) return false;
        CopyText(result);
        const auto firstLine = Read<uint32_t>();
        Write(result, firstLine);
        // The last line isn't known.
        Write(result, firstLine);
        // The counts of upvalues and parameters.
        result += ReadBytes(2);
        const bool hasArg = Read<uint8_t>() != 0;
        Write<uint8_t>(result, hasArg ? VARARG_HASARG | VARARG_ISVARARG | VARARG_NEEDSARG : 0);
        const auto stackSize = Read<uint8_t>();
        CodeTranslator code(stackSize);

        // The code comes last here, but first in the result.
        std::vector<uint32_t> lines(ReadCount(sizeof(uint32_t)));
        for (uint32_t& line : lines) line = Read<uint32_t>();
        std::vector<Variable> variables(ReadCount(m_sizeWidth + 2 * sizeof(uint32_t)));
        for (Variable& variable : variables) {
            CopyText(variable.name);
            variable.start = Read<uint32_t>();
            variable.end = Read<uint32_t>();
        }
        std::string upvalues, constants;
        for (uint32_t count = CopyCount(upvalues, m_sizeWidth); count > 0; --count) CopyText(upvalues);
        for (uint32_t count = CopyCount(constants, 1); count > 0; --count) {
            if (!CopyConstant(constants)) return false;
        }
        for (uint32_t count = CopyCount(constants, 1); count > 0; --count) {
            if (!TranslateFunction(constants, depth + 1)) return false;
        }
        std::vector<uint32_t> instructions(ReadCount(m_instructionWidth));
        for (uint32_t& instruction : instructions) instruction = uint32_t(ReadWord(m_instructionWidth));
        if (!code.Translate(instructions)) return false;

        // There may be a constant more in each of two registers.
        if (stackSize > MAXSTACK) return false;
        Write(result, uint8_t(stackSize + 2));
        WriteArray(result, code.GetCode());
        result += constants;
        const std::vector<int>& places = code.GetPlaces();
        if (!lines.empty() && lines.size() != instructions.size()) return false;
        std::vector<uint32_t> newLines;
        for (size_t i = 0; i < lines.size(); ++i) newLines.resize(places[i + 1], lines[i]);
        WriteArray(result, newLines);
        Write(result, uint32_t(variables.size()));
        for (const Variable& variable : variables) {
            if (std::max(variable.start, variable.end) >= places.size()) return false;
            result += variable.name;
            Write(result, places[variable.start]);
            Write(result, places[variable.end]);
        }
        result += upvalues;
        return true;
    }

    bool CopyConstant(std::string& result) {
        const auto type = Read<uint8_t>();
        Write(result, type);
        if (type == LUA_TNUMBER) Write(result, ReadNumber());
        if (type == LUA_TSTRING) CopyText(result);
        return type == LUA_TNIL || type == LUA_TNUMBER || type == LUA_TSTRING;
    }
    void CopyText(std::string& result) {
        const std::string_view text = ReadBytes(ReadWord(m_sizeWidth));
        Write(result, text.size());
        result += text;
    }
    uint32_t CopyCount(std::string& result, size_t elementSize) {
        const uint32_t count = ReadCount(elementSize);
        Write(result, count);
        return count;
    }

    std::string_view ReadBytes(size_t size) {
        m_isDamaged |= size > m_data.size();
        const std::string_view bytes = m_data.substr(0, size);
        m_data.remove_prefix(bytes.size());
        return bytes;
    }
    template <typename T>
    T Read() {
        T value{};
        const std::string_view bytes = ReadBytes(sizeof(value));
        std::memcpy(&value, bytes.data(), bytes.size());
        return value;
    }
    /// Four or eight bytes, as the machine had them that compiled the chunk.
    uint8_t ReadWidth() {
        const auto width = Read<uint8_t>();
        m_isDamaged |= width != 4 && width != 8;
        return width;
    }
    uint64_t ReadWord(uint8_t width) { return width == 8 ? Read<uint64_t>() : Read<uint32_t>(); }
    lua_Number ReadNumber() { return m_numberWidth == 8 ? lua_Number(Read<double>()) : Read<float>(); }
    /// 0 when the rest of the chunk can't hold as many elements.
    uint32_t ReadCount(size_t elementSize) {
        const auto count = Read<uint32_t>();
        if (count <= m_data.size() / elementSize) return count;
        m_isDamaged = true;
        return 0;
    }

    template <typename T>
    static void Write(std::string& result, T value) {
        result.append(reinterpret_cast<const char*>(&value), sizeof(value));
    }
    template <typename T>
    static void WriteArray(std::string& result, const std::vector<T>& values) {
        Write(result, uint32_t(values.size()));
        result.append(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T));
    }

    std::string_view m_data;
    bool m_isDamaged = false;
    uint8_t m_sizeWidth = 0, m_instructionWidth = 0, m_numberWidth = 0;
};

}  // namespace

bool TranslateLua50Chunk(const void* data, size_t size, std::string& result) {
    return ChunkTranslator(data, size).Translate(result);
}

}  // namespace Corvane::EngineCore
