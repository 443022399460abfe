// Corvash, the hub for outside coding shells. Its machinery loads on first use.
import { askUserPathBy } from '../commands/index.ts';
import { setRemoteGate } from '../remote/index.ts';
import { registerChatRequests } from './chat-requests.ts';
import { registerPrivacyRequests } from './privacy-requests.ts';
import { protectNamed } from './protected/index.ts';
import { registerShellRequests } from './shell-requests.ts';
import { registerUpkeepRequests } from './upkeep-requests.ts';

export {
  corvashIfLoaded,
  corvashLendTools,
  corvashMcpProvide,
  corvashReset,
  loadCorvash,
  loadQuestions,
  readDudorWith,
} from './loading.ts';

export type { ProjectMcpTool } from './mcp/index.ts';

export function registerCorvash(): void {
  protectNamed();
  // Windows gives every program the whole search path.
  if (process.platform !== 'win32') askUserPathBy(async () => (await import('./detection/index.ts')).loginPath());
  setRemoteGate(async () => (await import('./phones/index.ts')).phoneGate());
  registerChatRequests();
  registerPrivacyRequests();
  registerShellRequests();
  registerUpkeepRequests();
}
