import { basename } from 'node:path';
import { Refusal, refusal } from '../../engine/index.ts';
import type { Material } from '../../material/index.ts';
import { ENDLESS, NetworkProcess, patienceFor } from '../../networks/index.ts';
import { RankedJobs } from '../../threads/index.ts';
import { readAbout, versionOfVoice } from '../bank/index.ts';
import type { SungPhrase } from '../phrase.ts';
import type { Answer, Pitching, Singing, Tasks } from './tasks.ts';

export const SINGING_FAILED = 'singing.failed';

type Job = Pitching | Singing;
type Made = Answer<Material | boolean>;

const networks = new NetworkProcess<Tasks>({
  file: new URL('./program.ts', import.meta.url),
  title: 'Lumivane Singing',
  code: SINGING_FAILED,
  failed: (message) => refusal(SINGING_FAILED, message, message),
  died: (reason) =>
    refusal(SINGING_FAILED, `它的进程意外结束了（${reason}）`, `its process has ended unexpectedly (${reason})`),
});

/** Singers with a network that never ends, by their folder and version: a second try would take as long. */
const endless = new Set<string>();

async function ask(job: Job): Promise<Made> {
  const { bank = '', notes } = job.phrase;
  const key = `${bank}\n${versionOfVoice(bank)}`;
  if (endless.has(key)) throw ENDLESS;
  const limitMs = patienceFor(notes.at(-1)?.off ?? 0);
  const watch = { signal: new AbortController().signal, limitMs };
  try {
    return await ('stem' in job ? networks.ask('sing', job, watch) : networks.ask('pitch', job, watch));
  } catch (error) {
    if (error === ENDLESS) endless.add(key);
    throw error;
  }
}

/** A phrase takes seconds: whoever drags a note wants only where it ends. */
const REST_MS = 400;
const jobs = new RankedJobs<Job, Made>({ ask, stop: () => networks.stop() }, REST_MS);

export const stopNetworks = (): Promise<void> => jobs.stop();

/** Ends what is sung for songs that are closed, and gives back the memory when nothing else is to be sung. */
export const dropUnwanted = (): Promise<void> => jobs.dropOutdated();

/** Says who can't sing. */
async function failed({ bank = '' }: SungPhrase, error: unknown): Promise<Refusal> {
  const { message } = error as Error;
  const { zh, en } = error instanceof Refusal ? error.texts : { zh: message, en: message };
  const { name } = await readAbout(bank).catch(() => ({ name: basename(bank) }));
  return refusal(SINGING_FAILED, `歌手“${name}”唱不了：${zh}`, `The singer “${name}” can’t sing: ${en}`);
}

async function answered(job: Job, rank: number | (() => number), isWanted: () => boolean) {
  const answer = await jobs.ask(job, rank, isWanted).catch(async (error) => {
    throw await failed(job.phrase, error);
  });
  if (answer && 'fault' in answer) throw await failed(job.phrase, new Refusal(SINGING_FAILED, answer.fault));
  return answer?.made;
}

export const singWithNetworks = (job: Singing, rank: () => number, isWanted: () => boolean) =>
  answered(job, rank, isWanted) as Promise<Material | undefined>;

/** Has the pitch of a phrase found and kept, unless it is wanted no more before that has begun. */
export const findPitchWithNetworks = async (job: Pitching, isWanted: () => boolean): Promise<void> =>
  void (await answered(job, Number.POSITIVE_INFINITY, isWanted));
