import { registerApprovals } from './approvals/index.ts';
import { registerFolderRequests } from './folder-requests.ts';
import { registerPageCalls } from './page-calls/index.ts';
import { registerToolRequests } from './tool-requests.ts';
import { registerTurnRequests } from './turn-requests.ts';

/** Each only installs its request handlers; what they need is loaded on first use. */
const installers: (() => void)[] = [
  registerApprovals,
  registerTurnRequests,
  registerFolderRequests,
  registerToolRequests,
  registerPageCalls,
];

export function registerAgent(): void {
  for (const install of installers) install();
}
