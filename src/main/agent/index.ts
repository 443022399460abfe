import { tx } from '@lumivane/core/i18n';
import { type AppWindow, showMessage } from '@lumivane/runtime';
import { provideDuties } from '../background/index.ts';
import { corvashIfLoaded, readDudorWith } from '../corvash/index.ts';
import { askBeforeChoosing, onLibraryChosen } from '../library/index.ts';
import { onVirtualKeepAlive } from '../remote/index.ts';
import { registerDelegationRequests } from './delegation-requests.ts';
import { registerDudorRequests } from './dudor-requests.ts';
import { registerFolderRequests } from './folder-requests.ts';
import { registerPageCalls } from './page-calls/index.ts';
import { registerToolRequests } from './tool-requests.ts';
import { registerTurnRequests } from './turn-requests.ts';
import { hasTurn, runningTurns, stopTurns } from './turns/index.ts';

export type { AppToolOptions } from './app-tools/index.ts';
export { turnOf } from './turns/index.ts';

let outsideExecutor: Promise<typeof import('./app-tools/index.ts')> | undefined;

/** What runs the library tools for outside agents, and judges their changes. */
export const loadOutsideExecutor = () => (outsideExecutor ??= import('./app-tools/index.ts'));

/** Gives a conversation the history of its file for the next turn, unless it has a newer one. */
export const restoreHistory = async (sid: string, saved: readonly unknown[]): Promise<void> =>
  (await import('./sessions/index.ts')).restoreSavedTranscript(sid, saved);

/** The skills of the user, the library and a project. */
export const loadSkills = () => import('./skills/index.ts');

/** Each only installs its request handlers; what they need is loaded on first use. */
const installers: (() => void)[] = [
  registerTurnRequests,
  registerFolderRequests,
  registerToolRequests,
  registerDelegationRequests,
  registerDudorRequests,
  registerPageCalls,
];

/** The conversations stay with their library, so an answer that is on its way ends there. */
async function mayStopTurns(window: AppWindow | null | undefined): Promise<boolean> {
  const n = runningTurns();
  if (n === 0) return true;
  const answer = await showMessage(window ?? null, {
    message: tx('打开另一个书库会停下没做完的事'),
    detail: tx('{n} 段对话还在回答', { n }),
    buttons: [tx('取消'), tx('停下并打开')],
    preferred: 0,
    cancel: 0,
  });
  return answer === 1;
}

export function registerAgent(): void {
  // A phone that was locked meanwhile finds its answer where it left off.
  onVirtualKeepAlive(hasTurn);
  readDudorWith(async (sid) => (await import('./dudor/index.ts')).dudorEngine.history(sid) ?? []);
  // Their conversations lie in the library that has been left, and no window follows them any more.
  onLibraryChosen(() => stopTurns((sid) => corvashIfLoaded()?.corvashAbort(sid)));
  askBeforeChoosing(mayStopTurns);
  for (const install of installers) install();
  provideDuties({ answering: runningTurns });
}
