// The thread that reads, indexes and searches one library: neither its garbage nor its long scans hold up a request.
import { join } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import type { PdfJob, PdfJobResult } from '@lumivane/core/channels';
import { type Lang, loadEnglish } from '@lumivane/core/i18n';
import type { EngineOptions, RelatedTarget } from '@lumivane/core/semantic';
import { useLang } from '../language-choice/index.ts';
import { createDocuments } from './documents.ts';
import { type LibraryPorts, openLibrary, type SearchSettings } from './open-library.ts';
import { connectThreads } from './threads.ts';

/**
 * Comes as `workerData`, so it is a structured clone: what the application changes in its own
 * object later is not seen here, and new settings arrive through `configure`.
 */
export interface LibraryStart {
  root: string;
  /** The application's data folder. */
  data: string;
  cache: string;
  /**
   * Any language but `zh` makes the thread load the English texts before it serves a call.
   */
  lang: Lang;
  settings: SearchSettings;
}

/** What the application does for this thread. */
export interface ApplicationServices
  extends Pick<LibraryPorts, 'report' | 'device' | 'wrote'>,
    Pick<LibraryPorts['helper'], 'ensure' | 'texts' | 'images'> {
  save(place: string, content: string | ArrayBuffer): Promise<void>;
  read(job: PdfJob): Promise<PdfJobResult>;
}

/**
 * Language first: the texts are awaited before the threads are connected, so no call is answered
 * without them.
 */
const { root, data, cache, lang, settings }: LibraryStart = workerData;
useLang(data, lang);
if (lang !== 'zh') await loadEnglish();

/**
 * These close over `index`, `passes`, `touch` and `catchUp`, which get their values only at the
 * end of this module. That works because they run on a message, not while the object is built.
 */
const services = {
  // Changes the settings in place: `openLibrary` was given this same object, and a replaced one
  // would not reach it.
  configure: (now: SearchSettings) => void Object.assign(settings, now),
  load: () => index.load(),
  catchUp: () => catchUp(),
  settle: () => catchUp().then(index.settle),
  touch: (paths: string[]) => touch(paths),
  touchAll: (anew: boolean) => index.touchAll(anew),
  indexAll: (delay?: number) => passes.indexAll(delay),
  abort: () => void passes.abort(),
  forgetDocuments: () => documents.forget(),
  /** Resolves when the running pass has kept what it has done. */
  close(): Promise<void> | undefined {
    // The index is closed first, so that its loading loop stops and a waiting `settle` ends. The
    // application terminates the thread once this is answered.
    index.close();
    return passes.abort();
  },
  counts: () => ({ chunks: index.engine.size, vectors: index.engine.vectors, queued: passes.queued() }),
  // Searches what is loaded now and waits for nothing. `partial` tells that changes or documents
  // are still to be read, so a later search may find more.
  search: (query: string, vec: Float32Array | null, options: EngineOptions) => ({
    hits: index.engine.search(query, vec, options),
    cross: index.engine.crossLangs(query),
    partial: !index.isSettled(),
  }),
  // Unlike `search`, waits until changes are loaded, though not for documents still to be read.
  async related(target: RelatedTarget, k: number) {
    await index.load();
    return index.engine.related(target, k);
  },
};
export type LibraryServices = typeof services;

/**
 * No `await` may come between this and `openLibrary`: a call that arrived meanwhile would find
 * `index` and `passes` uninitialised.
 */
const { ask, tell } = connectThreads<ApplicationServices>(parentPort!, services);
/**
 * Copies bytes into a buffer of exactly their length, since `content` may be a view of a larger
 * one, whose other bytes would be sent along.
 */
const save = (place: string, content: string | Uint8Array) =>
  ask('save', place, typeof content === 'string' ? content : new Uint8Array(content).buffer);
const documents = createDocuments(join(cache, 'pdf'), (job) => ask('read', job), save);
const { index, passes, touch, catchUp } = openLibrary(root, {
  cache,
  settings,
  documents,
  helper: {
    ensure: (mode) => ask('ensure', mode),
    texts: (inputs) => ask('texts', inputs),
    images: (inputs, budget) => ask('images', inputs, budget),
  },
  report: (news) => tell('report', news),
  device: () => ask('device'),
  wrote: (path) => tell('wrote', path),
  save,
});
