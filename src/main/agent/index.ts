import { initCorvash } from '../corvash/index.ts';
import { registerApprovals } from '../guard/index.ts';
import { registerDelegationRequests } from './delegation-requests.ts';
import { registerDudorRequests } from './dudor-requests.ts';
import { registerFolderRequests } from './folder-requests.ts';
import { registerPageCalls } from './page-calls/index.ts';
import { registerToolRequests } from './tool-requests.ts';
import { registerTurnRequests } from './turn-requests.ts';

export type { AppToolOptions } from './app-tools/index.ts';
export { turnOf } from './turns/index.ts';

let outsideExecutor: Promise<typeof import('./app-tools/index.ts')> | undefined;

/** What runs the library tools for outside agents, and judges their changes. */
export const loadOutsideExecutor = () => (outsideExecutor ??= import('./app-tools/index.ts'));

/** Each only installs its request handlers; what they need is loaded on first use. */
const installers: (() => void)[] = [
  registerApprovals,
  registerTurnRequests,
  registerFolderRequests,
  registerToolRequests,
  registerDelegationRequests,
  registerDudorRequests,
  registerPageCalls,
];

export function registerAgent(): void {
  initCorvash(async () => (await import('./hub/index.ts')).hubHost);
  for (const install of installers) install();
}
