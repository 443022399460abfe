/*
 * Gathers what a conversation has produced, read, run and changed, with its context usage, into
 * one model cached per conversation key. Reading a model starts the subscriptions if needed and
 * builds it only when its key is not in `current`. Changes in the stores, the background jobs or a
 * registered source merely drop keys from `current` and call the listeners, so the next read does
 * the work. A rebuild reuses every part that says the same as before, which gives `usePanelModel`
 * the stable snapshots React needs.
 */
import type { BgJob } from '@lumivane/core/channels';
import { useSyncExternalStore } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { type ChatSession, isHubChat, useChatStore } from '../../chat/index.ts';
import { useModels } from '../../models/index.ts';
import { chatFileTouches, messageDigest, type TouchedFile } from '../tools/digest.ts';
import { type WorkflowProgress, workflowProgress } from '../tools/workflow-progress.ts';
import { watchBgJobs } from './background-jobs.ts';
import { type ContextUsage, chatContextUsage } from './context-usage.ts';
import {
  addPanelProvider,
  chatOutputsAndSources,
  firstOfEach,
  forgetOutputsAndSources,
  type OutputItem,
  outputIdentity,
  type PanelProvider,
  type SourceItem,
  sourceIdentity,
} from './outputs-and-sources.ts';
import { shallowEqual } from './shallow-equal.ts';

export interface PanelTask extends WorkflowProgress {
  id: string;
  kind: 'subagent' | 'command' | 'timer' | 'workflow';
  state: 'running' | 'done' | 'failed' | 'stopped';
  title: string;
  detail?: string;
  summary?: string;
  /** When it began; for a timer, when it runs next. */
  at?: number;
  canStop?: boolean;
  /** How a task is stopped that the main process does not run, such as a timer. */
  stop?: () => unknown;
  /** How many tool calls it made. */
  steps?: number;
  /** A command's exit code; null when it was stopped. */
  code?: number | null;
}

export interface PanelModel {
  outputs: OutputItem[];
  sources: SourceItem[];
  tasks: PanelTask[];
  changes: TouchedFile[];
  context: ContextUsage;
}

/** Knows more of conversations than their messages say, as bots and timers do. */
export interface PanelSource {
  model(key: string): Partial<Pick<PanelModel, 'outputs' | 'sources' | 'tasks'>> | undefined;
  subscribe(changed: () => void): () => void;
}

/**
 * One shared object for every key that nothing knows. A new literal on each read would look like a
 * change to `useSyncExternalStore` and render without end, so nothing may write to it.
 */
const EMPTY: PanelModel = {
  outputs: [],
  sources: [],
  tasks: [],
  changes: [],
  context: { used: 0, high: false, source: 'none' },
};

/**
 * Models stay here when they go stale, because `build` compares the new parts with them.
 */
const models = new Map<string, PanelModel>();
/**
 * The keys whose cached model still holds; a key missing here is built anew when next read.
 */
const current = new Set<string>();
const sources = new Set<PanelSource>();
const listeners = new Set<() => void>();
/**
 * The latest list for all conversations together; `tasksOf` picks out those of one key by `sid`.
 */
let jobs: BgJob[] = [];
let stopWatching: (() => void) | undefined;

/**
 * Without keys, every cached model goes stale. All keys are dropped before the first listener
 * runs, since a listener may read the model at once and would otherwise get the old one.
 */
function markChanged(keys: Iterable<string> = [...current]): void {
  for (const key of keys) current.delete(key);
  for (const listener of listeners) listener();
}

function tasksOf(key: string, session: ChatSession): PanelTask[] {
  const tasks = session.messages.flatMap((message) => {
    const { subs, wfs } = messageDigest(message);
    const at = message.started;
    return [
      ...subs.map(({ chip: { id, status, sub }, title }): PanelTask => {
        const failed = sub?.error || status === 'err';
        // The order decides: a subagent still running counts as running even if it carries an
        // error, and one that was stopped is not shown as failed.
        const state =
          status === 'run' || sub?.running ? 'running' : sub?.stopped ? 'stopped' : failed ? 'failed' : 'done';
        return { id, kind: 'subagent', state, title, at, summary: sub?.error ?? sub?.text, steps: sub?.tools.length };
      }),
      ...wfs.map(({ id, detail, wf = {} }): PanelTask => {
        // A state that is missing or not among these three counts as stopped.
        const state = (['running', 'done', 'failed'] as const).find((one) => one === wf.state) ?? 'stopped';
        const title = wf.title ?? detail ?? 'Ruzov Azir';
        return { id: wf.run ?? id, kind: 'workflow', state, title, at, ...workflowProgress(wf) };
      }),
    ];
  });
  for (const { sid, id, command, running, startedAt, exitCode: code } of jobs) {
    // Exit code null gives stopped, 3 gives failed, and 0 or no code at all gives done.
    const state = running ? 'running' : code === null ? 'stopped' : code ? 'failed' : 'done';
    if (sid === key) tasks.push({ id, kind: 'command', state, title: command, at: startedAt, code });
  }
  // Only tasks found here get `canStop` this way; those that a panel source reports keep what the
  // source set.
  return tasks.map((task) => ({ ...task, canStop: task.state === 'running' && !isHubChat(session) }));
}

/** The former part when the new one says the same. */
const keep = <T>(before: T, now: T): T =>
  shallowEqual(before, now) || JSON.stringify(before) === JSON.stringify(now) ? before : now;

function build(key: string, before: PanelModel): PanelModel | undefined {
  const session = useChatStore.getState().sessions[key];
  const reported = [...sources].flatMap((source) => source.model(key) ?? []);
  // Undefined tells the caller to drop the cached model; a source that knows the key is enough to
  // have one without a session.
  if (!session && reported.length === 0) return undefined;
  const all = session
    ? [{ ...chatOutputsAndSources(key, session), tasks: tasksOf(key, session) }, ...reported]
    : reported;
  const model: PanelModel = {
    outputs: keep(before.outputs, all.flatMap(({ outputs }) => outputs ?? []).filter(firstOfEach(outputIdentity))),
    sources: keep(before.sources, all.flatMap(({ sources }) => sources ?? []).filter(firstOfEach(sourceIdentity))),
    tasks: keep(
      before.tasks,
      all.flatMap(({ tasks }) => tasks ?? []),
    ),
    changes: keep(before.changes, session ? chatFileTouches({ ...session, root: session.project }) : []),
    context: keep(before.context, session ? chatContextUsage(session) : EMPTY.context),
  };
  // When all five parts were kept, the former model itself goes back, so readers see no change.
  return shallowEqual(before, model) ? before : model;
}

/** What a conversation has looked at, made and changed. The model and its parts stay the same objects until they change. */
export function chatPanelModel(key: string): PanelModel {
  // Watching begins before the build, so that no later change to a cached model goes unnoticed.
  watchPanelSources();
  if (!current.has(key)) {
    const model = build(key, models.get(key) ?? EMPTY);
    if (model) models.set(key, model);
    else models.delete(key);
    // A key without a model is marked too. This spares building it on each read, and the chat
    // subscription, which looks only through `current`, then notices when its session appears.
    current.add(key);
  }
  return models.get(key) ?? EMPTY;
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const usePanelModel = (key: string): PanelModel => useSyncExternalStore(subscribe, () => chatPanelModel(key));

export function watchPanelSources(): void {
  if (stopWatching) return;
  const watchJobs = () =>
    watchBgJobs(undefined, (all) => {
      jobs = all;
      markChanged();
    });
  let stopJobs = watchJobs();
  const stops = [
    useChatStore.subscribe(({ sessions }, { sessions: former }) => {
      // Sessions are compared by identity. Keys already stale are left out, as their listeners
      // have been told and the next read builds them anyway.
      const changed = [...current].filter((key) => sessions[key] !== former[key]);
      for (const key of changed) if (!sessions[key]) forgetOutputsAndSources(key);
      if (changed.length > 0) markChanged(changed);
    }),
    useModels.subscribe(() => markChanged()),
    useAppStore.subscribe(({ platform }, former) => {
      // Other changes of the app store leave the job watch alone; only another agent bridge makes
      // it start again.
      if (platform?.agent === former.platform?.agent) return;
      stopJobs();
      stopJobs = watchJobs();
    }),
  ];
  stopWatching = () => {
    // `stopJobs` is read when stopping, so this ends the latest watch and not the one first
    // started.
    for (const stop of [...stops, stopJobs]) stop();
  };
}

export function stopPanelSources(): void {
  stopWatching?.();
  stopWatching = undefined;
  // With no subscriptions left, cached models could go stale unseen, so the next read has to build
  // them and start watching again.
  current.clear();
}

/** Lets every message give further outputs and sources. Gives the function that ends it. */
export function registerPanelProvider(provider: PanelProvider): () => void {
  const remove = addPanelProvider(provider);
  markChanged();
  return () => {
    remove();
    markChanged();
  };
}

export function registerPanelSource(source: PanelSource): () => void {
  sources.add(source);
  // The source does not say which conversation changed, so all of them go stale.
  const stop = source.subscribe(() => markChanged());
  markChanged();
  return () => {
    stop();
    // The source goes before the last marking, so that a rebuild no longer asks it.
    sources.delete(source);
    markChanged();
  };
}
