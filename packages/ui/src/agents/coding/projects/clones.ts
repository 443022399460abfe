import type { CloneJob } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { folderName, withoutCredentials } from '@lumivane/core/projects';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { sessionOf, setChatOptions, useChatStore } from '../../chat/index.ts';
import { attempt } from '../../composer/index.ts';
import { addProject, forgetProject, markCloning, reloadProjects, useVibeStore } from '../../zarize/index.ts';
import { agent } from './git-status.ts';

/** The clones that run or have failed, by their folder. */
export const useCloneStore = create<Record<string, CloneJob | undefined>>(() => ({}));

const app = useAppStore.getState;
const entryOf = (path: string) => useCloneStore.getState()[path];
const setEntry = (path: string, entry?: CloneJob) => useCloneStore.setState({ [path]: entry });
const marked = () => useVibeStore.getState().projects.filter(({ cloning }) => cloning);

/** Jobs whose end this page has seen, while the list on disk may still mark them. */
const ended = new Set<string>();

async function mark(path: string, job?: { id: string; url: string }): Promise<void> {
  const { vault } = app();
  if (vault) await markCloning(vault.fs, path, job && { cloning: job.id, url: job.url });
  await reloadProjects();
}

function applyCloneJob(job: CloneJob): void {
  if (job.phase !== 'done' && job.phase !== 'canceled') {
    setEntry(job.path, job);
    return;
  }
  ended.add(job.id);
  setEntry(job.path);
  if (job.phase === 'canceled') return;
  void attempt(() => mark(job.path));
  app().showToast(tx('已克隆 {name}', { name: job.name || folderName(job.path) }));
}

let subscribed = false;

/** Catches up on what this page has missed. A clone that the main process has lost counts as failed. */
export async function syncCloneJobs(): Promise<void> {
  if (!subscribed) agent().onClone(applyCloneJob);
  subscribed = true;
  const projects = marked();
  const jobs = await agent()
    .cloneStatus(projects.map(({ path }) => path))
    .catch((): CloneJob[] => []);
  for (const job of jobs) {
    if (job.phase !== 'done' || marked().some(({ path }) => path === job.path)) applyCloneJob(job);
    else setEntry(job.path);
  }
  for (const { path, cloning: id = '', url = '' } of projects) {
    if (entryOf(path) || ended.has(id) || jobs.some((job) => job.path === path)) continue;
    setEntry(path, { id, path, url, name: folderName(path), phase: 'failed', percent: 0 });
  }
}

/** Starts a clone and lists its folder as a project, which it gives. */
export async function startClone(address: string, dest: string): Promise<string> {
  const { id, path } = await agent().cloneStart({ url: address, dest });
  const url = withoutCredentials(address);
  // Git may have been quicker than the answer.
  if (!ended.has(id) && entryOf(path)?.id !== id) {
    setEntry(path, { id, path, url, name: folderName(path), phase: 'start', percent: 0 });
  }
  await addProject(app().vault!.fs, path);
  await mark(path, ended.has(id) ? undefined : { id, url });
  return path;
}

export async function retryClone(path: string): Promise<void> {
  const entry = entryOf(path);
  if (entry?.phase !== 'failed') return;
  setEntry(path, { ...entry, phase: 'start', percent: 0, error: undefined });
  await agent().cloneDiscard({ id: entry.id }).catch(console.warn);
  try {
    if (!entry.url) throw new Error(tx('克隆失败'));
    await startClone(entry.url, path);
  } catch (error) {
    setEntry(path, { ...entry, error: cleanErrorText(error) });
  }
}

/** Stops the clone or clears its remains, and takes the project off the list. Its empty chats become everyday ones. */
export async function dropClone({ id, path, phase }: CloneJob): Promise<void> {
  ended.add(id);
  await (phase === 'failed' ? agent().cloneDiscard({ id }) : agent().cloneCancel({ id }));
  await forgetProject(path);
  setEntry(path);
  for (const key of Object.keys(useChatStore.getState().sessions)) {
    const { project, messages } = sessionOf(key);
    if (project === path && messages.length === 0) await setChatOptions(key, { project: undefined });
  }
}
