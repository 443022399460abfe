// The parts of the main process that have to do with conversations, in the order in which they register.
import '../../src/main/remote/index.ts';
import { registerAgent } from '../../src/main/agent/index.ts';
import { sendReport } from '../../src/main/agent/reports/index.ts';
import { registerChatList } from '../../src/main/chat-list/index.ts';
import { winOf } from '../../src/main/guard/index.ts';
import { registerGuard } from '../../src/main/guard/register.ts';
import { registerLibrary } from '../../src/main/library/index.ts';
import { registerOpenChats } from '../../src/main/open-chats/index.ts';
import { registerRemote } from '../../src/main/remote/index.ts';
import { createWindow, registerWindows } from '../../src/main/windows/index.ts';

export { acceptSocket } from '../../packages/runtime/src/messages/index.ts';
export { createWindow };

/** A background command has ended. */
export const report = (sid: string, title: string, text: string): void =>
  sendReport(winOf.get(sid), sid, { type: 'bg_done', title, text });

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
