// Corvash, the hub for outside coding shells. Its machinery loads on first use.
import { registerChatRequests } from './chat-requests.ts';
import { registerPrivacyRequests } from './privacy-requests.ts';
import { registerShellRequests } from './shell-requests.ts';
import { registerUpkeepRequests } from './upkeep-requests.ts';

export type { CorvashHost } from './host/index.ts';
export { corvashIfLoaded, corvashMcpProvide, corvashReset, initCorvash, loadCorvash } from './loading.ts';
export { unqualifiedTool } from './mcp-name/index.ts';

export function registerCorvash(): void {
  registerChatRequests();
  registerPrivacyRequests();
  registerShellRequests();
  registerUpkeepRequests();
}
