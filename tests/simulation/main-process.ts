// The parts of the main process that have to do with conversations, in the order in which they register.
import '../../src/main/remote/index.ts';
import { registerAgent } from '../../src/main/agent/index.ts';
import { registerChatList } from '../../src/main/chat-list/index.ts';
import { registerGuard } from '../../src/main/guard/register.ts';
import { registerLibrary } from '../../src/main/library/index.ts';
import { registerOpenChats } from '../../src/main/open-chats/index.ts';
import { registerRemote } from '../../src/main/remote/index.ts';
import { createWindow, registerWindows } from '../../src/main/windows/index.ts';

export { acceptSocket } from '../../packages/runtime/src/messages/index.ts';
export { createWindow };

for (const register of [
  registerWindows,
  registerLibrary,
  registerGuard,
  registerAgent,
  registerOpenChats,
  registerChatList,
  registerRemote,
])
  register();
