// Corvash, the hub for outside coding shells. Its machinery loads on first use.
import { registerChatRequests } from './chat-requests.ts';
import { registerPrivacyRequests } from './privacy-requests.ts';
import { registerShellRequests } from './shell-requests.ts';
import { registerUpkeepRequests } from './upkeep-requests.ts';

export { corvashIfLoaded, corvashMcpProvide, corvashReset, loadCorvash, readDudorWith } from './loading.ts';

export function registerCorvash(): void {
  registerChatRequests();
  registerPrivacyRequests();
  registerShellRequests();
  registerUpkeepRequests();
}
