#include <gmock/gmock.h>

#include <cstdlib>

#include "tests/Support/TemporaryFolder.h"

namespace Corvane {

TEST(ScriptAPIPrinterTest, PrintsFunctionsConstantsAndEvents) {
    const Testing::TemporaryFolder folder;
    ASSERT_EQ(std::system(("'" CORVANE_API_PRINTER "' >'" + (folder / "list") + "'").c_str()), 0);
    const std::string list = folder.Read("list");
    for (const char* line : {
             "function Main.onMouseWheel ( nDelta )",
             "function Main.onJoypadButtonDown ( nJoypad, kButton )",
             "function ModelOfObject.onSensorCollision ( nSensorID, hOtherObject, nOtherSensorID )",
             "this.getObject ( ) : hObject",
             "object.getTranslation ( hObject, kSpace ) : x, y, z",
             "object.kLocalSpace = 2",
             "hud.getComponentPosition ( hComponent ) : nPosX, nPosY  -- percent",
             "hud.setComponentOpacity ( hComponent, nOpacity )  -- 0 to 255",
             "system.getMonth ( ) : nMonth  -- 0 to 11",
             "object.setRotation ( hObject, nRx, nRy, nRz, kSpace )  -- degrees; turns by it in kLocalSpace",
             "hud.kCommandTypeSendEventToUser = 23  -- hUser, sAIModel, sHandler, ...",
             "application.kOptionAudioMasterVolume = 22  -- 0 to 255",
             // One of the package's later tables.
             "hud.setLabelText ( hComponent, sText )",
         })
        EXPECT_THAT(list, testing::HasSubstr(std::string("\n") + line + "\n"));
    // Old names.
    for (const char* name : {"object.interpolateRotation", "\nai."})
        EXPECT_THAT(list, testing::Not(testing::HasSubstr(name)));
}

}  // namespace Corvane
