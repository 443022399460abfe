/*
 * While the music library is on screen with music on, undo and redo work on the open song's
 * history. One project is followed at a time; its changes lead through a short delay to a new
 * reading of the step names. Whether a step is possible is read from the project directly, while
 * the names come from the latest history answer and can trail it.
 */
import { fromEnglish } from '@lumivane/core/i18n';
import type { HistoryItem } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { refreshUndo, registerUndoScope, useAppStore } from '../../frame/app/index.ts';
import { cancelGesture, gestures } from '../places/index.ts';
import { isMusicReadOnly, reportMusicError, useMusicSession } from './store.ts';

const REFRESH_MS = 30;

const ownsUndo = () => {
  const { mode, screen, musicOn } = useAppStore.getState();
  return mode === 'music' && screen === 'library' && musicOn;
};

/** The engine names its own steps in Chinese or English. */
const labelOf = (item: HistoryItem | undefined) => item && fromEnglish(item.label);

const gestureRuns = () => gestures.all().some((gesture) => gesture.running());

/** Leads the window's undo and redo to the open song's own history. Gives the function that ends this. */
export function installMusicUndo(): () => void {
  let followed: ProjectClient | null = null;
  let unfollow = () => {};
  let timer: ReturnType<typeof setTimeout> | undefined;
  let labels: { undo?: string | undefined; redo?: string | undefined } = {};

  const readLabels = async () => {
    const project = followed;
    if (project?.status !== 'ready') return;
    const { items } = await project.history().catch(() => ({ items: [] }));
    // The session may have moved to another song during the await, and a late answer must not name
    // its steps.
    if (project !== followed) return;
    // Takes applied steps to stand before undone ones: with A applied and B and C undone, undo is
    // named after A and redo after B.
    labels = {
      undo: labelOf(items.findLast(({ undone }) => !undone)),
      redo: labelOf(items.find(({ undone }) => undone)),
    };
    refreshUndo();
  };
  const refresh = () => {
    // Changes within 30 ms share one timer, so a burst costs one history request.
    timer ??= setTimeout(() => {
      timer = undefined;
      refreshUndo();
      void readLabels();
    }, REFRESH_MS);
  };
  const follow = (project: ProjectClient | null) => {
    if (project === followed) return;
    unfollow();
    followed = project;
    labels = {};
    const ends = [project?.mirror.subscribe(refresh), project?.onStatus(refresh)];
    unfollow = () => {
      for (const end of ends) end?.();
    };
    refresh();
  };

  /** While the engine restarts, a step would be refused. */
  const open = () => ownsUndo() && followed?.status === 'ready' && !isMusicReadOnly();
  const step = async (which: 'undo' | 'redo') => {
    const project = followed;
    if (!project) return '';
    try {
      await project[which]('human');
      // Asked only now: an edit of a moment ago may have been the latest step.
      const { items } = await project.history();
      // After an undo, the step just taken back is the first undone one; after a redo, it is the
      // last applied one.
      const done = which === 'undo' ? items.find(({ undone }) => undone) : items.findLast(({ undone }) => !undone);
      return labelOf(done) ?? '';
    } catch (error) {
      reportMusicError(error);
      return '';
    }
  };

  follow(useMusicSession.getState().project);
  const ends = [
    useMusicSession.subscribe(({ project }) => follow(project)),
    useAppStore.subscribe((now, before) => {
      if (now.mode !== before.mode || now.screen !== before.screen) refreshUndo();
    }),
    registerUndoScope({
      exclusive: ownsUndo,
      canUndo: () => (ownsUndo() && gestureRuns()) || (open() && followed?.canUndo === true),
      canRedo: () => open() && followed?.canRedo === true,
      // Cancelling a running gesture uses up this undo, so the history stays as it is.
      undo: () => (cancelGesture() ? '' : step('undo')),
      redo: () => step('redo'),
      // What a hand is on goes first.
      label: (redo) => (redo ? labels.redo : gestureRuns() ? undefined : labels.undo),
    }),
  ];
  return () => {
    for (const end of ends) end();
    unfollow();
    clearTimeout(timer);
    refreshUndo();
  };
}
