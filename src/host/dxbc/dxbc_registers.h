// The registers of a stage as GLSL variables: declared as the code declares them, joined to the stage's
// inputs and outputs, and named for the instructions. Registers have no type, so every one is a uvec4 of
// bits; a float variable might not keep a mask or a small integer as it is.
#pragma once

#include <map>
#include <set>
#include <string>

#include "host/dxbc/dxbc_code.h"

class DxbcRegisters {
  public:
    DxbcRegisters(GpuStage stage, const std::vector<DxbcInput>& inputs) : stage(stage), inputs(inputs) {}

    // All of these throw a DxbcRefusal for what is not declared, or cannot be.
    void Declare(const DxbcInstruction& declaration);
    std::string Read(const DxbcOperand& operand) const; // a uvec4, swizzled, without its modifiers
    std::string Store(const DxbcOperand& operand, const std::string& bits) const; // a statement
    std::string Texture(const DxbcOperand& operand) const;

    std::string Declarations() const;
    const std::string& Entry() const { return entry; } // statements before the code
    const std::string& Exit() const { return exit; }   // and after it

  private:
    void DeclareArray(const std::string& name, uint32_t size);
    void DeclareTexture(const DxbcInstruction& declaration);
    void DeclareConstantBuffer(const DxbcOperand& operand);
    void DeclareImmediateBuffer(const std::vector<uint32_t>& words);
    void DeclareVertexInput(const DxbcOperand& operand);
    void DeclarePixelInput(const DxbcInstruction& declaration);
    void DeclareSystemInput(const DxbcOperand& operand, uint32_t meaning);
    void DeclareOutput(const DxbcOperand& operand);
    void DeclareSystemOutput(const DxbcOperand& operand, uint32_t meaning);
    void Load(const DxbcOperand& operand, const std::string& bits);
    bool IsNew(const std::string& name) { return declared.insert(name).second; }

    std::string Variable(const DxbcOperand& operand) const;
    std::string Element(const std::string& array, const DxbcIndex& index) const;
    std::string ElementOrZero(const std::string& array, const DxbcIndex& index) const;
    std::string Place(const DxbcIndex& index) const;
    uint32_t SizeOf(const std::string& array) const;

    const GpuStage stage;
    const std::vector<DxbcInput>& inputs;
    uint32_t temporaryCount = 0;
    uint32_t indexableCount = 0;                // of all indexable temporaries together
    std::map<std::string, uint32_t> arraySizes; // by the GLSL name
    std::set<std::string> declared;
    std::string globals, entry, exit;
};

std::string Dxbc_Swizzle(const DxbcOperand& operand); // ".zyxw"; nothing for ".xyzw"
