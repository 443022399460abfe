import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { type Drop, useInstrumentBrowser } from './browser.ts';
import { askConsent } from './install.ts';
import { loadList, loadPackDetails, showLibraryError, takeJobs } from './library.ts';
import { callLibrary } from './port.ts';
import { type LibraryError, type LibraryJob, type LibraryTerms, type TextPair, textOf } from './protocol.ts';

const { getState: get, setState: set } = useInstrumentBrowser;

interface Recognition {
  matches: {
    pack: string;
    name: TextPair;
    confidence: 'hash' | 'name-and-size' | 'name-only';
    complete: boolean;
    missingCount: number;
    terms: LibraryTerms | null;
  }[];
}

type Ingested =
  | { result: 'recognized'; packs: string[]; jobs: LibraryJob[] }
  | { result: 'user-library'; id: string; name: string; instruments: unknown[] }
  | { result: 'voice-model'; id: string; name: string };

const change = (id: number, fields: Partial<Drop>) =>
  set(({ drops }) => ({ drops: drops.map((drop) => (drop.id === id ? { ...drop, ...fields } : drop)) }));

export const dismissDrop = (id: number): void =>
  set(({ drops }) => ({ drops: drops.filter((drop) => drop.id !== id) }));

/** What the catalogue says of a file or folder. Without a match it may still be a library of the user's own. */
export function dropFromRecognition({ matches: [match] }: Recognition): Partial<Drop> {
  if (!match) return {};
  const { pack, name, confidence, complete, missingCount, terms } = match;
  const kinds = {
    hash: complete ? 'recognized' : 'incomplete',
    'name-and-size': 'unverified',
    'name-only': 'changed',
  } as const;
  return { kind: kinds[confidence], pack, name: textOf(name), missingCount, terms };
}

const REFUSED: Record<string, Drop['kind']> = {
  incomplete: 'incomplete',
  unverified: 'unverified',
  source_changed: 'changed',
  not_in_catalog: 'notlib',
  not_found: 'notlib',
};

export function dropAfterRefusal(error: LibraryError): Partial<Drop> {
  const { missing, missingCount } = error.detail ?? {};
  const count = typeof missingCount === 'number' ? missingCount : Array.isArray(missing) ? missing.length : 0;
  const kind = REFUSED[error.code] ?? 'failed';
  return { kind, error, ...(kind === 'incomplete' && { missingCount: count }) };
}

/** Opens a new pack in the list, and goes to it. */
async function showPack(pack: string): Promise<void> {
  await Promise.all([loadPackDetails(pack), loadList()]);
  set(({ expanded }) => ({ expanded: new Set([...expanded, pack]), cursor: { pack } }));
}

interface IngestOptions {
  acceptedTerms?: string;
  allowUnverified?: boolean;
}

export async function ingestDrop(drop: Drop, options: IngestOptions = {}): Promise<void> {
  const answer = await callLibrary<Ingested>('ingest', { path: drop.path, ...options });
  if (!answer.ok) {
    const { error } = answer;
    if (error.code === 'consent_required' && error.terms)
      askConsent(
        drop.pack ?? drop.label,
        error.terms,
        (acceptedTerms) => void ingestDrop(drop, { ...options, acceptedTerms }),
      );
    else change(drop.id, dropAfterRefusal(error));
    return;
  }
  const { result } = answer;
  if (result.result === 'recognized') {
    change(drop.id, { kind: 'recognized', pack: drop.pack ?? result.packs[0] });
    takeJobs(result.jobs);
    return;
  }
  const instruments = result.result === 'user-library' ? result.instruments.length : 1;
  change(drop.id, { kind: 'mounted', pack: result.id, name: result.name, instruments });
  await showPack(result.id);
}

let lastDrop = 0;

async function identify(path: string): Promise<void> {
  lastDrop += 1;
  const drop: Drop = { id: lastDrop, path, label: path.split(/[/\\]/).pop() || path, kind: 'checking' };
  set(({ drops }) => ({ drops: [...drops, drop] }));
  const answer = await callLibrary<Recognition>('identify', { path });
  if (!answer.ok) {
    change(drop.id, { kind: answer.error.code === 'not_found' ? 'notlib' : 'failed', error: answer.error });
    return;
  }
  const recognized = { ...drop, ...dropFromRecognition(answer.result) };
  change(drop.id, recognized);
  const { kind, terms, pack } = recognized;
  if (kind === 'recognized' && terms && pack)
    askConsent(pack, terms, (acceptedTerms) => void ingestDrop(recognized, { acceptedTerms }), { downloadBytes: 0 });
  else if (kind === 'recognized' || kind === 'checking') await ingestDrop(recognized);
}

/** Takes in files and folders: what the catalogue knows is installed, anything else with sounds is used where it lies. */
export async function identifyDrops(paths: readonly string[]): Promise<void> {
  set({ view: 'browse', detail: null });
  await Promise.all(paths.map(identify));
}

/** The user's choice for what the catalogue is not sure of. */
export async function resolveDrop(id: number, choice: 'install' | 'mount'): Promise<void> {
  const drop = get().drops.find((one) => one.id === id);
  if (!drop) return;
  const take = (options?: IngestOptions) => ingestDrop(drop, { ...options, allowUnverified: true });
  if (choice === 'install') {
    if (drop.terms && drop.pack) askConsent(drop.pack, drop.terms, (acceptedTerms) => void take({ acceptedTerms }));
    else await take();
    return;
  }
  const answer = await callLibrary<{ id: string; name: string; instruments: unknown[] }>('mount', { path: drop.path });
  if (!answer.ok) {
    change(id, { kind: 'failed', error: answer.error });
    return;
  }
  const { id: pack, name, instruments } = answer.result;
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
    checking: () => tx('正在查看…'),
    recognized: () => tx('已识别'),
    incomplete: () => tx('缺 {n} 个文件', { n: missingCount }),
    unverified: () => tx('未能核对'),
    changed: () => tx('内容与目录不符'),
    notlib: () => tx('不是音色库'),
    mounted: () => tx('{n} 件', { n: instruments }),
    failed: () => (error?.code === 'io' ? tx('读不了') : tx('没有加上')),
  })[kind]();
