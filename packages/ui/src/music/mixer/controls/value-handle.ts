import type { Command } from '@lumivane/core/music';
import type { PreviewSession, ProjectClient } from '@lumivane/tessik-client/client';
import { keyReleased } from '../../keys/index.ts';
import { gestures } from '../../places/index.ts';
import { finishBeforeClosing, mayEditProject, reportMusicError } from '../../session/index.ts';
import { useMixerView } from '../../state/index.ts';

/** What a value control drives. */
export interface ValueHandle {
  /** A drag begins; false refuses it. `ungrouped` leaves the rest of a mixer group alone. */
  start(ungrouped: boolean): boolean;
  move(value: number): void;
  end(): void;
  cancel(): void;
  /** One change at once: a key, a typed value, a reset. */
  set(value: number, ungrouped: boolean): void;
}

/** A value of the song that a hand can be on. */
export interface Adjustable {
  /** Tells it from all others. */
  key: string;
  label: string;
  /** Lets the views show a value that is not stored yet. */
  show(preview: PreviewSession, value: number, ungrouped: boolean): void;
  /** Lets it be heard; null lets go of it. */
  hear?(value: number | null, ungrouped: boolean): void;
  commands(value: number, ungrouped: boolean): Command[];
}

interface Running {
  adjustable: Adjustable;
  preview: PreviewSession;
  ungrouped: boolean;
  value?: number;
  /** Keys and typed values wait for the next one, so that a held key makes one step of undo. */
  timer?: ReturnType<typeof setTimeout>;
}

const SETTLE_MS = 350;

let running: Running | null = null;

function begin(project: ProjectClient, adjustable: Adjustable, ungrouped: boolean): boolean {
  if (!mayEditProject()) return false;
  void store();
  running = { adjustable, preview: project.beginPreview(), ungrouped };
  useMixerView.setState(({ dragging }) => ({ dragging: dragging + 1 }));
  return true;
}

function take(): Running | null {
  const taken = running;
  if (!taken) return null;
  running = null;
  clearTimeout(taken.timer);
  useMixerView.setState(({ dragging }) => ({ dragging: dragging - 1 }));
  return taken;
}

function move(value: number): void {
  if (!running) return;
  running.value = value;
  const { adjustable, preview, ungrouped } = running;
  adjustable.show(preview, value, ungrouped);
  adjustable.hear?.(value, ungrouped);
}

function drop(): void {
  const taken = take();
  if (!taken) return;
  taken.preview.cancel();
  if (taken.value !== undefined) taken.adjustable.hear?.(null, taken.ungrouped);
}

async function store(): Promise<void> {
  const taken = take();
  if (!taken) return;
  const { adjustable, preview, ungrouped, value } = taken;
  // None when what it belongs to was deleted meanwhile.
  const commands = value === undefined ? [] : adjustable.commands(value, ungrouped);
  if (commands.length === 0) {
    preview.cancel();
    return;
  }
  try {
    const { commit } = await preview.commit(commands, { actor: 'human', label: adjustable.label });
    if (!commit) adjustable.hear?.(null, ungrouped);
  } catch (error) {
    adjustable.hear?.(null, ungrouped);
    reportMusicError(error);
  }
}

/** Shown and heard while it moves, and stored as one step of undo. */
export function valueHandle(project: ProjectClient, adjustable: Adjustable): ValueHandle {
  const isOurs = () => running?.adjustable.key === adjustable.key;
  return {
    start: (ungrouped) => begin(project, adjustable, ungrouped),
    move: (value) => isOurs() && move(value),
    end: () => void (isOurs() && store()),
    cancel: () => isOurs() && drop(),
    set(value, ungrouped) {
      if (!isOurs() && !begin(project, adjustable, ungrouped)) return;
      move(value);
      const ours = running;
      clearTimeout(ours?.timer);
      // Before a key repeats, it rests for longer.
      void keyReleased().then(() => {
        if (!ours || running !== ours) return;
        clearTimeout(ours.timer);
        ours.timer = setTimeout(store, SETTLE_MS);
      });
    },
  };
}

/** Undo and Escape take back what is in the hand. What a key has changed is stored before anything else is pressed. */
export function registerValueGesture(): void {
  gestures.add({ id: 'mixer-value', running: () => running !== null, cancel: drop });
  finishBeforeClosing(store);
  window.addEventListener('pointerdown', () => void (running?.timer && store()), true);
}
