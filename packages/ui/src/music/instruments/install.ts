import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { type Spot, useInstrumentBrowser } from './browser.ts';
import { loadRequests, showLibraryError, takeJobs } from './library.ts';
import { callLibrary, libraryBridge } from './port.ts';
import type { InstallPlan, InstallRequest, LibraryError, LibraryJob, LibraryTerms } from './protocol.ts';

const { getState: get, setState: set } = useInstrumentBrowser;

const fail = (pack: string, error: LibraryError) => set({ failNote: { pack, error } });

/** Shows a pack's terms. Only what the user agrees to there is ever sent as accepted. */
export function askConsent(
  pack: string,
  terms: LibraryTerms,
  agree: (termsId: string) => void,
  { name, downloadBytes }: Partial<Pick<InstallPlan, 'name' | 'downloadBytes'>> = {},
): void {
  const { names = { zh: pack, en: pack }, downloadSize = 0 } = get().packs[pack] ?? {};
  set({
    consent: {
      pack,
      name: name ?? names,
      license: terms.license,
      terms,
      downloadBytes: downloadBytes ?? downloadSize,
      agree: (termsId) => {
        set({ consent: null });
        agree(termsId);
      },
    },
  });
}

/** A pack that only its author gives out is fetched in the browser, and then dropped here. */
function openManualPage(pack: string, error: LibraryError): void {
  const address = error.pageUrl ?? error.homepage;
  if (!address) {
    fail(pack, error);
    return;
  }
  void libraryBridge()?.openUrl(address);
  useAppStore.getState().showToast(tx('下载好以后，把文件拖到资源库里'));
}

const isManual = ({ code }: LibraryError) => code === 'manual_download' || code === 'no_source';

export async function sendInstall(request: InstallRequest): Promise<void> {
  const { pack } = request;
  const answer = await callLibrary<{ jobs: LibraryJob[] }>('install', { ...request });
  if (answer.ok) {
    takeJobs(answer.result.jobs);
    return;
  }
  const { error } = answer;
  if (error.code === 'consent_required' && error.terms)
    askConsent(pack, error.terms, (acceptedTerms) => void sendInstall({ ...request, acceptedTerms }));
  else if (isManual(error)) openManualPage(pack, error);
  else fail(pack, error);
}

export async function installPack({ pack, entry }: Spot): Promise<void> {
  if (get().failNote?.pack === pack) set({ failNote: null });
  const request: InstallRequest = { pack, ...(entry !== undefined && { instruments: [entry] }) };
  const answer = await callLibrary<{ plans: InstallPlan[] }>('plan', { ...request });
  if (!answer.ok) {
    fail(pack, answer.error);
    return;
  }
  const { plans } = answer.result;
  const blocked = plans.find((plan) => plan.blocked)?.blocked;
  const withTerms = plans.find(({ terms }) => terms);
  if (blocked && isManual(blocked)) openManualPage(pack, blocked);
  else if (blocked) fail(pack, blocked);
  else if (withTerms?.terms)
    askConsent(pack, withTerms.terms, (acceptedTerms) => void sendInstall({ ...request, acceptedTerms }), withTerms);
  else await sendInstall(request);
}

/** What an agent proposed is installed only now that the user says so. */
export async function confirmAgentRequest(id: string, acceptedTerms?: string): Promise<void> {
  const request = get().requests.find((one) => one.id === id);
  if (!request) return;
  const { pack } = request.request;
  const again = (termsId: string) => void confirmAgentRequest(id, termsId);
  const plan = request.plans?.find(({ terms }) => terms);
  if (plan?.terms && acceptedTerms === undefined) {
    askConsent(pack, plan.terms, again, plan);
    return;
  }
  const answer = await callLibrary<{ jobs: LibraryJob[] }>('confirmRequest', {
    id,
    ...(acceptedTerms !== undefined && { acceptedTerms }),
  });
  if (answer.ok) {
    takeJobs(answer.result.jobs);
    set(({ requests }) => ({ requests: requests.filter((one) => one.id !== id) }));
  } else if (answer.error.code === 'consent_required' && answer.error.terms)
    askConsent(pack, answer.error.terms, again);
  else fail(pack, answer.error);
}

export async function rejectAgentRequest(id: string): Promise<void> {
  const answer = await callLibrary('rejectRequest', { id });
  if (!answer.ok) showLibraryError(answer.error);
  await loadRequests();
}

export async function steerJob(verb: 'pause' | 'resume' | 'cancel', job: number): Promise<void> {
  const answer = await callLibrary<{ job: LibraryJob }>(verb, { job });
  if (answer.ok) takeJobs([answer.result.job]);
  else showLibraryError(answer.error);
}

const FINISHED = new Set(['done', 'canceled']);

export async function clearFinishedJobs(): Promise<void> {
  const answer = await callLibrary('clearFinished');
  if (!answer.ok) {
    showLibraryError(answer.error);
    return;
  }
  set(({ jobs, jobByPack }) => {
    const kept = Object.values(jobs).filter(({ state }) => !FINISHED.has(state));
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
  if (answer.ok) return;
  const { error } = answer;
  const others = error.detail?.dependents;
  const isNeeded = error.code === 'conflict' && dependents.length === 0;
  if (isNeeded) set({ removing: { ...removing, dependents: Array.isArray(others) ? others.map(String) : [pack] } });
  else showLibraryError(error);
}
