#pragma once

#include <GLES2/gl2.h>
#include <gtest/gtest.h>

#include <string>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDeviceContext.h"

namespace Corvane::EngineCore {

/// A program of the test's own, linked as the device links its programs.
struct TestProgram : LinkedProgram {
    /// By default, positions go through the matrices, and the colour is the emissive colour times both
    /// textures.
    explicit TestProgram(const std::string& vertexText = R"(
        attribute vec4 aPosition;
        attribute vec4 aTexCoord0;
        uniform vec4 uVPMatrices[4];
        uniform vec4 uVPEmissive;
        varying vec4 color;
        varying vec2 coordinates;
        void main() {
            gl_Position = vec4(dot(uVPMatrices[0], aPosition), dot(uVPMatrices[1], aPosition),
                               dot(uVPMatrices[2], aPosition), dot(uVPMatrices[3], aPosition));
            color = uVPEmissive;
            coordinates = aTexCoord0.xy;
        })",
                         const std::string& fragmentText = R"(
        uniform sampler2D uFPTexture0, uFPTexture1;
        varying vec4 color;
        varying vec2 coordinates;
        void main() {
            gl_FragColor = color * texture2D(uFPTexture0, coordinates) * texture2D(uFPTexture1, coordinates);
        })") {
        program = glCreateProgram();
        Attach(GL_VERTEX_SHADER, vertexText);
        Attach(GL_FRAGMENT_SHADER, "precision mediump float;\n" + fragmentText);
        glBindAttribLocation(program, VertexAttribute::kPosition, "aPosition");
        glBindAttribLocation(program, VertexAttribute::kTexCoord0, "aTexCoord0");
        glLinkProgram(program);
        GLint linked = 0;
        glGetProgramiv(program, GL_LINK_STATUS, &linked);
        EXPECT_TRUE(linked);
        Find(vertexLocations, GFXDeviceContext::aVertexProgramConstantNameFromSemantic);
        Find(fragmentLocations, GFXDeviceContext::aFragmentProgramConstantNameFromSemantic);
        Find(samplerLocations, GFXDeviceContext::aFragmentProgramSamplerNameFromSemantic);
    }
    TestProgram(const TestProgram&) = delete;
    ~TestProgram() { glDeleteProgram(program); }

private:
    void Attach(GLenum type, const std::string& text) {
        const GLuint shader = glCreateShader(type);
        const char* source = text.c_str();
        glShaderSource(shader, 1, &source, nullptr);
        glCompileShader(shader);
        char log[512] = "";
        glGetShaderInfoLog(shader, sizeof log, nullptr, log);
        GLint compiled = 0;
        glGetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
        EXPECT_TRUE(compiled) << log;
        glAttachShader(program, shader);
        glDeleteShader(shader);
    }
    template <size_t Count>
    void Find(int32_t (&locations)[Count], const char* const (&names)[Count]) {
        for (size_t i = 0; i < Count; ++i) locations[i] = glGetUniformLocation(program, names[i]);
    }
};

}  // namespace Corvane::EngineCore
