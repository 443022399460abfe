// The way of an update: look for a newer version, start the job, follow it, and put its result away.
import type { KvrUpdateJob, LatestInfo, ShellId, UpdateOverview } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { corvash, detectShells, useHub } from './store.ts';
import { jobText, updateFailureText } from './update-texts.ts';

export interface ShellUpdate {
  /** A request that the user made is under way. */
  asking?: 'check' | 'run';
  /** `installed` is the version that was detected at the time. */
  latest?: LatestInfo & { installed?: string };
  job?: KvrUpdateJob;
  logOpen?: boolean;
  /** Shows the command for a terminal. */
  fallback?: { err?: string };
}

export const useUpdates = create<{ overview?: UpdateOverview; byShell: Record<ShellId, ShellUpdate> }>(() => ({
  byShell: {},
}));

const POLL_MS = 500;
/** A cancelled installer gets three seconds to put back what it had moved. */
const CANCEL_SETTLES_MS = 3500;

const polls = new Map<ShellId, ReturnType<typeof setTimeout>>();
const stateOf = (id: ShellId) => useUpdates.getState().byShell[id] ?? {};
const change = (id: ShellId, changes: ShellUpdate) =>
  useUpdates.setState(({ byShell }) => ({ byShell: { ...byShell, [id]: { ...byShell[id], ...changes } } }));

export const isActive = (job?: KvrUpdateJob): boolean => job?.state === 'waiting' || job?.state === 'running';

function onEnd(job: KvrUpdateJob): void {
  const { settingsOpen, settingsPage, showToast } = useAppStore.getState();
  const name = useHub.getState().catalog.find(({ id }) => id === job.id)?.name ?? job.id;
  if (!settingsOpen || settingsPage !== 'corvash') showToast(`${name} · ${jobText(job)}`);
  if (job.state !== 'canceled') void detectShells(job.state === 'failed');
  else if (job.out) setTimeout(detectShells, CANCEL_SETTLES_MS, true);
}

/** Follows an active job to its end, also while the settings are closed. */
function show(id: ShellId, answer: KvrUpdateJob | null): void {
  const job = answer ?? undefined;
  const before = stateOf(id).job;
  change(id, { job });
  clearTimeout(polls.get(id));
  const again = () => refreshJob(id).catch(() => show(id, stateOf(id).job ?? null));
  if (isActive(job)) polls.set(id, setTimeout(again, POLL_MS));
  else if (job && job.state !== before?.state) {
    if (job.state === 'failed') change(id, { fallback: { err: updateFailureText(job) } });
    if (job.state === 'done') change(id, { latest: undefined });
    if (isActive(before)) onEnd(job);
  }
}

const refreshJob = async (id: ShellId) => show(id, await corvash().updateJob(id));

/** Also finds the jobs that another window has started. It asks nothing of the network. */
export async function loadUpdates(): Promise<void> {
  try {
    const overview = await corvash().updateInfo();
    useUpdates.setState({ overview });
    await Promise.all(overview.shells.map(({ id }) => refreshJob(id)));
  } catch (error) {
    useHub.setState({ error: cleanErrorText(error) });
  }
}

export function showFallback(id: ShellId, err?: string): void {
  change(id, { fallback: { err } });
  void loadUpdates();
}

/** Puts away a finished job and the command. */
export async function dismiss(id: ShellId): Promise<void> {
  change(id, { job: undefined, fallback: undefined, logOpen: false });
  await corvash().updateClear(id);
}

async function ask(id: ShellId, asking: ShellUpdate['asking'], request: () => Promise<void>): Promise<void> {
  if (stateOf(id).asking) return;
  change(id, { asking });
  try {
    await dismiss(id);
    await request();
  } catch (error) {
    showFallback(id, cleanErrorText(error));
  } finally {
    change(id, { asking: undefined });
  }
}

/** A failed check does not stand in the way of the update. */
export const checkUpdate = (id: ShellId, version?: string): Promise<void> =>
  ask(id, 'check', async () => {
    const answer = corvash().updateLatest(id);
    change(id, { latest: { ...(await answer.catch(() => ({}))), installed: version } });
  });

export const runUpdate = (id: ShellId): Promise<void> =>
  ask(id, 'run', async () => {
    const answer = await corvash().updateRun(id, { now: false });
    if (answer.state === 'external') useAppStore.getState().showToast(tx('已打开它的桌面应用，请在那里更新'));
    else if (answer.state !== 'fallback') show(id, answer);
    else showFallback(id, answer.reason === 'tool' ? tx('没有找到用来更新它的程序') : undefined);
  });

export const hurryUpdate = async (id: ShellId): Promise<void> => show(id, await corvash().updateNow(id));

export async function cancelUpdate(id: ShellId): Promise<void> {
  await corvash().updateCancel(id);
  await refreshJob(id);
}

export const toggleLog = (id: ShellId): void => change(id, { logOpen: !stateOf(id).logOpen });
