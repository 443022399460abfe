/*
 * Takes dropped or picked files into the library, with one card in the browser state to show how
 * each fares. A path is first identified; a sure match or an unknown path goes on to be ingested,
 * while a doubtful one waits for the user's choice in resolveDrop. Terms are agreed to before the
 * files are taken in. Answers find their card by its id, so those for a dismissed card change
 * nothing.
 */
import { translated, tx } from '@lumivane/core/i18n';
import type { LibraryError, LibraryTerms, Recognition } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { type Drop, useInstrumentBrowser } from './browser.ts';
import { askConsent } from './consent.ts';
import { showLibraryError } from './errors.ts';
import { loadList, loadPackDetails, takeJobs } from './library.ts';
import { callLibrary, libraryBridge } from './port.ts';

const { getState: get, setState: set } = useInstrumentBrowser;

const change = (id: number, fields: Partial<Drop>) =>
  set(({ drops }) => ({ drops: drops.map((drop) => (drop.id === id ? { ...drop, ...fields } : drop)) }));

export const dismissDrop = (id: number): void =>
  set(({ drops }) => ({ drops: drops.filter((drop) => drop.id !== id) }));

/** What the catalogue says of a file or folder. Without a match it may still be a library of the user's own. */
export function dropFromRecognition({ matches: [match] }: Pick<Recognition, 'matches'>): Partial<Drop> {
  // Without a match the card stays at `checking`, which takeRecognition passes on to ingestDrop.
  if (!match) return {};
  const { pack, name, confidence, complete, missingCount, terms } = match;
  // A match by hash is sure of the content, but files may still be lacking: with `complete` false
  // and a count of 3 the card reads as incomplete, 3 missing.
  const kinds = {
    hash: complete ? 'recognized' : 'incomplete',
    'name-and-size': 'unverified',
    'name-only': 'changed',
  } as const;
  return { kind: kinds[confidence], pack, name: translated(name), missingCount, terms };
}

/**
 * Refusals that have a card of their own; any other code becomes `failed`.
 */
const REFUSED: Record<string, Drop['kind']> = {
  incomplete: 'incomplete',
  unverified: 'unverified',
  source_changed: 'changed',
  not_in_catalog: 'notlib',
  not_found: 'notlib',
};

function dropAfterRefusal(error: LibraryError): Partial<Drop> {
  const { missing, missingCount } = error.detail ?? {};
  // A number given by the host wins; otherwise the listed files are counted, so a list of 3 names
  // gives 3, and neither gives 0.
  const count = typeof missingCount === 'number' ? missingCount : Array.isArray(missing) ? missing.length : 0;
  const kind = REFUSED[error.code] ?? 'failed';
  return { kind, error, homepage: error.homepage, ...(kind === 'incomplete' && { missingCount: count }) };
}

/** Opens a new pack in the list, and goes to it. */
async function showPack(pack: string): Promise<void> {
  // Both loads finish before the pack is expanded and the cursor moves to it.
  await Promise.all([loadPackDetails(pack), loadList()]);
  set(({ expanded }) => ({ expanded: new Set([...expanded, pack]), cursor: { pack } }));
}

interface IngestOptions {
  acceptedTerms?: string;
  allowUnverified?: boolean;
}

/** What the user does not agree to is not taken in, and its card goes. */
async function agreeAndIngest(drop: Drop & { terms: LibraryTerms }, options: IngestOptions = {}): Promise<void> {
  // The files are already here, so nothing is to be downloaded. The explicit 0 keeps askConsent
  // from falling back to the pack's download size.
  const acceptedTerms = await askConsent(drop.pack ?? drop.label, drop.terms, { downloadBytes: 0 });
  if (acceptedTerms === null) dismissDrop(drop.id);
  else await ingestDrop(drop, { ...options, acceptedTerms });
}

const withTerms = (drop: Drop): drop is Drop & { terms: LibraryTerms } => !!drop.terms;

export async function ingestDrop(drop: Drop, options: IngestOptions = {}): Promise<void> {
  const answer = await callLibrary('ingest', { path: drop.path, ...options });
  if (!answer.ok) {
    const { error } = answer;
    // The host may ask for terms that identification didn't bring. They are asked for once: the
    // second call carries acceptedTerms, so another refusal ends on the card instead of asking
    // again.
    if (error.code === 'consent_required' && error.terms && !options.acceptedTerms)
      await agreeAndIngest({ ...drop, terms: error.terms }, options);
    else change(drop.id, dropAfterRefusal(error));
    return;
  }
  const { result } = answer;
  if (result.result === 'recognized') {
    change(drop.id, { kind: 'recognized', pack: drop.pack ?? result.packs[0] });
    takeJobs(result.jobs);
    // One file can serve several packs, and all that the answer names stop waiting for it.
    set(({ waiting }) => ({ waiting: new Set([...waiting].filter((id) => !result.packs.includes(id))) }));
    return;
  }
  // From here on the answer is a library of the user's own or a single instrument, which counts as
  // 1.
  const { id, name } = result;
  const instruments = result.result === 'user-library' ? result.instruments.length : 1;
  const resembles = (result.result === 'user-library' && result.resembles) || [];
  change(drop.id, { kind: 'mounted', pack: id, name, instruments, resembles });
  await showPack(id);
  // Added only if loading has put the pack into the state; spreading an absent one would leave a
  // record with nothing but its resemblances.
  if (resembles.length > 0 && get().packs[id])
    set(({ packs }) => ({ packs: { ...packs, [id]: { ...packs[id], resembles } } }));
}

let lastDrop = 0;

function addDrop(path: string): Drop {
  lastDrop += 1;
  // Splits at both kinds of separator: `Sounds\Piano` is labelled `Piano`. A path that ends in a
  // separator has an empty last part, so it is shown whole.
  const drop: Drop = { id: lastDrop, path, label: path.split(/[/\\]/).pop() || path, kind: 'checking' };
  // Dropping the same path again replaces its card. The new id keeps answers meant for the old
  // card away from this one.
  set(({ drops }) => ({ drops: [...drops.filter((one) => one.path !== path), drop] }));
  return drop;
}

async function takeRecognition(drop: Drop, recognition: Recognition): Promise<void> {
  const recognized = { ...drop, ...dropFromRecognition(recognition) };
  change(drop.id, recognized);
  // Known terms are asked for before the first ingest. Incomplete, unverified and changed matches
  // go no further here and keep their card until the user decides.
  if (recognized.kind === 'recognized' && withTerms(recognized)) await agreeAndIngest(recognized);
  else if (recognized.kind === 'recognized' || recognized.kind === 'checking') await ingestDrop(recognized);
}

async function identify(path: string): Promise<void> {
  const drop = addDrop(path);
  const answer = await callLibrary('identify', { path });
  if (answer.ok) await takeRecognition(drop, answer.result);
  else change(drop.id, { kind: answer.error.code === 'not_found' ? 'notlib' : 'failed', error: answer.error });
}

/** Looks among the user's downloads for the file that a pack waits for. */
export async function findInDownloads(pack: string): Promise<void> {
  const dir = await libraryBridge()
    ?.downloadsDir()
    .catch(() => undefined);
  const answer = dir ? await callLibrary('scanFolder', { dir }) : undefined;
  if (answer?.ok === false) {
    showLibraryError(answer.error);
    return;
  }
  const found = answer?.result.found.find(({ matches }) => matches.some((match) => match.pack === pack));
  // A scanned file already carries its matches, so it skips the identify call and joins the usual
  // path at takeRecognition.
  if (found) await takeRecognition(addDrop(found.path), found);
  else useAppStore.getState().showToast(tx('下载文件夹里还没有它的文件'));
}

/** Takes in files and folders: what the catalogue knows is installed, anything else with sounds is used where it lies. */
export async function identifyDrops(paths: readonly string[]): Promise<void> {
  set({ view: 'browse', detail: null });
  // All paths run side by side, each with its own card; askConsent queues their questions, so one
  // dialog shows at a time.
  await Promise.all(paths.map(identify));
}

/** The user's choice for what the catalogue is not sure of. */
export async function resolveDrop(id: number, choice: 'install' | 'mount'): Promise<void> {
  const drop = get().drops.find((one) => one.id === id);
  if (!drop) return;
  // Sent only after the user chose to install despite the doubt. It passes through agreeAndIngest
  // too, so agreeing to terms doesn't lose it.
  const allowed = { allowUnverified: true };
  if (choice === 'install') {
    await (withTerms(drop) ? agreeAndIngest(drop, allowed) : ingestDrop(drop, allowed));
    return;
  }
  const answer = await callLibrary('mount', { path: drop.path });
  if (!answer.ok) {
    change(id, { kind: 'failed', error: answer.error });
    return;
  }
  const { id: pack, name, instruments } = answer.result;
  // A folder can be mounted and still hold no instruments; its card then says that it is no
  // library.
  change(id, { kind: instruments.length > 0 ? 'mounted' : 'notlib', pack, name, instruments: instruments.length });
  await showPack(pack);
}

/** Asks for folders of the user's own. */
export async function addFolders(): Promise<void> {
  const folders = await useAppStore
    .getState()
    .platform?.music?.deliver?.pickFiles('folder')
    .catch(() => undefined);
  if (folders) await identifyDrops(folders);
  else showLibraryError({ code: 'unsupported', message: '' });
}

export const dropText = ({ kind, error, missingCount = 0, instruments = 0 }: Drop): string =>
  ({
    // Functions rather than finished texts, so only the one for this kind is looked up and filled
    // in.
    checking: () => tx('正在查看…'),
    recognized: () => tx('已识别'),
    incomplete: () => tx('缺 {n} 个文件', { n: missingCount }),
    unverified: () => tx('未能核对'),
    changed: () => tx('内容与目录不符'),
    notlib: () => tx('不是音色库'),
    mounted: () => tx('{n} 件', { n: instruments }),
    failed: () => (error?.code === 'io' ? tx('读不了') : tx('没有加上')),
  })[kind]();
