// Corvash, the hub for outside coding shells. Its machinery loads on first use.
import { registerPrivacyRequests } from './privacy-requests.ts';
import { registerShellRequests } from './shell-requests.ts';
import { registerUpkeepRequests } from './upkeep-requests.ts';

export function registerCorvash(): void {
  registerPrivacyRequests();
  registerShellRequests();
  registerUpkeepRequests();
}
