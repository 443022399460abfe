import { tx } from '@lumivane/core/i18n';
import type { InstallPlan, InstallRequest, LibraryError, LibraryReply } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { hasEnded, type Spot, useInstrumentBrowser } from './browser.ts';
import { askConsent } from './consent.ts';
import { showLibraryError } from './errors.ts';
import { loadRequests, takeJobs, tellKept } from './library.ts';
import { callLibrary, libraryBridge } from './port.ts';

const { getState: get, setState: set } = useInstrumentBrowser;

export const showFailure = (spot: Spot, error: LibraryError): void =>
  set({ failNote: { pack: spot.pack, ...(spot.entry !== undefined && { entry: spot.entry }), error } });

/** A pack that only its author gives out is fetched in the browser, and then dropped here. */
export function openManualPage(spot: Spot, error: LibraryError): void {
  const address = error.pageUrl ?? error.homepage;
  if (!address) {
    showFailure(spot, error);
    return;
  }
  void libraryBridge()?.openUrl(address);
  set(({ waiting }) => ({ waiting: new Set([...waiting, spot.pack]) }));
  useAppStore.getState().showToast(tx('下载好以后，把文件拖到资源库里'));
}

const isManual = ({ code }: LibraryError): boolean => code === 'manual_download' || code === 'no_source';

/** Sends what may need the user's agreement: again with it when the host asks, and null when the user refuses. */
async function withConsent<T>(
  pack: string,
  send: (acceptedTerms?: string) => Promise<LibraryReply<T>>,
  plan?: InstallPlan,
): Promise<LibraryReply<T> | null> {
  let agreed: string | undefined;
  if (plan?.terms) {
    const first = await askConsent(pack, plan.terms, plan);
    if (first === null) return null;
    agreed = first;
  }
  const answer = await send(agreed);
  if (answer.ok || answer.error.code !== 'consent_required' || !answer.error.terms) return answer;
  const later = await askConsent(pack, answer.error.terms);
  return later === null ? null : send(later);
}

const spotOf = ({ pack, instruments = [] }: InstallRequest): Spot =>
  instruments.length === 1 ? { pack, entry: instruments[0] } : { pack };

/** Resolves to whether the pack is being installed now. */
async function sendInstall(request: InstallRequest, plan?: InstallPlan): Promise<boolean> {
  const spot = spotOf(request);
  const answer = await withConsent(
    request.pack,
    (acceptedTerms) => callLibrary('install', { ...request, ...(acceptedTerms && { acceptedTerms }) }),
    plan,
  );
  if (answer?.ok) takeJobs(answer.result.jobs);
  else if (answer && isManual(answer.error)) openManualPage(spot, answer.error);
  else if (answer) showFailure(spot, answer.error);
  return answer?.ok === true;
}

/** Installs a pack or one of its instruments. Resolves, once the user has agreed to its terms, to whether it began. */
export const installPack = ({ pack, entry }: Spot, location?: string): Promise<boolean> =>
  install({
    pack,
    ...(entry !== undefined && { instruments: [entry] }),
    ...(location !== undefined && { location }),
  });

/** The same for any request. */
export async function install(request: InstallRequest): Promise<boolean> {
  const spot = spotOf(request);
  set({ failNote: null });
  const answer = await callLibrary('plan', { ...request });
  if (!answer.ok) {
    showFailure(spot, answer.error);
    return false;
  }
  const { plans } = answer.result;
  const blocked = plans.find((plan) => plan.blocked)?.blocked;
  if (!blocked)
    return sendInstall(
      request,
      plans.find(({ terms }) => terms),
    );
  if (isManual(blocked)) openManualPage(spot, blocked);
  else showFailure(spot, blocked);
  return false;
}

/** What an agent proposed is installed only now that the user says so. */
export async function confirmAgentRequest(id: string): Promise<void> {
  const request = get().requests.find((one) => one.id === id);
  if (!request) return;
  const { pack } = request.request;
  const answer = await withConsent(
    pack,
    (acceptedTerms) => callLibrary('confirmRequest', { id, ...(acceptedTerms && { acceptedTerms }) }),
    request.plans?.find(({ terms }) => terms),
  );
  if (answer?.ok) {
    takeJobs(answer.result.jobs);
    set(({ requests }) => ({ requests: requests.filter((one) => one.id !== id) }));
  } else if (answer) showFailure({ pack }, answer.error);
}

/** Brings back what the open song lacks, each pack on its own: some may need an agreement, others can't be had. */
export async function installMissing(): Promise<void> {
  const requests = get().missing?.requests ?? [];
  const answer = await callLibrary('installMissing', {}, { project: true });
  if (!answer.ok) {
    showLibraryError(answer.error);
    return;
  }
  const { outcomes } = answer.result;
  takeJobs(outcomes.flatMap(({ jobs }) => jobs ?? []));
  set({ view: 'queue', detail: null });
  const [failed, ...more] = outcomes.filter(({ error }) => error && error.code !== 'consent_required');
  if (failed?.error) showFailure({ pack: failed.pack }, failed.error);
  if (more.length > 0) {
    const names = [failed, ...more].map(({ pack }) => get().packs[pack]?.name ?? pack);
    useAppStore.getState().showToast(tx('这些还没有装上：{names}', { names: names.join(tx('、')) }));
  }
  for (const { pack, error } of outcomes)
    if (error?.code === 'consent_required') await sendInstall(requests.find((one) => one.pack === pack) ?? { pack });
}

export async function rejectAgentRequest(id: string): Promise<void> {
  const answer = await callLibrary('rejectRequest', { id });
  if (!answer.ok) showLibraryError(answer.error);
  await loadRequests();
}

export async function steerJob(verb: 'pause' | 'resume' | 'cancel', job: number): Promise<void> {
  const answer = await callLibrary(verb, { job });
  if (answer.ok) takeJobs([answer.result.job]);
  else showLibraryError(answer.error);
}

export async function clearFinishedJobs(): Promise<void> {
  const answer = await callLibrary('clearFinished');
  if (!answer.ok) {
    showLibraryError(answer.error);
    return;
  }
  set(({ jobs, jobByPack }) => {
    const kept = Object.values(jobs).filter((job) => !hasEnded(job));
    return {
      jobs: Object.fromEntries(kept.map((job) => [job.id, job])),
      jobByPack: Object.fromEntries(Object.entries(jobByPack).filter(([, id]) => kept.some((job) => job.id === id))),
    };
  });
}

/** Uninstalls a pack or takes a folder of the user's own off the list; the dialog has asked before. */
export async function removeConfirmed(): Promise<void> {
  const { removing } = get();
  if (!removing) return;
  const { pack, entry, unmount, dependents } = removing;
  set({ removing: null });
  const answer = unmount
    ? await callLibrary('unmount', { id: pack })
    : await callLibrary('remove', {
        pack,
        ...(entry !== undefined && { entry }),
        ...(dependents.length > 0 && { force: true }),
      });
  if (answer.ok) {
    if ('kept' in answer.result && answer.result.kept) tellKept(answer.result.kept);
    return;
  }
  const { error } = answer;
  const others = error.detail?.dependents;
  // Without them it conflicts with something that runs.
  const isNeeded = error.code === 'conflict' && Array.isArray(others) && others.length > 0 && dependents.length === 0;
  if (isNeeded) set({ removing: { ...removing, dependents: others.map(String) } });
  else showLibraryError(error);
}
