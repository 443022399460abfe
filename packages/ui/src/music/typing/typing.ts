import { pitchOfTypingKey } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { keyName, matchShortcut, placeOf } from '../../kit/shortcuts/index.ts';
import { currentProject, startMusicAudio, useMusicSession } from '../session/index.ts';
import { clamp, currentRoll, setRecordSettings, useArrangeView, useRecording } from '../state/index.ts';
import { sendStep } from './step-input.ts';

interface HeldKey {
  pitch: number;
  project: ProjectClient;
  octave: number;
  /** The track that sounds; none when the engine chooses. */
  track?: string;
}

const held = new Map<string, HeldKey>();
/** The notes played since no key was down: one step, however they were struck. */
let chord: number[] = [];

/** The keys that sound now, for the key map. */
export const usePressedKeys = create<{ codes: ReadonlySet<string> }>()(() => ({ codes: new Set() }));
const showPressed = () => usePressedKeys.setState({ codes: new Set(held.keys()) });

const canType = (project: ProjectClient | null = currentProject()): boolean => project?.supports('midi.key') === true;

const isActive = () => useRecording.getState().settings.typing && canType();

/** Notes sound on the track in the roll, else on the selected one. */
const soundingTrack = () => currentRoll()?.trackId ?? useArrangeView.getState().selTrack ?? undefined;

function sound(code: string, { project, octave, track }: HeldKey, down: boolean): void {
  const { velocity } = useRecording.getState().settings;
  project.call('midi.key', { key: code, down, octave, velocity, ...(track && { track }) }).catch(() => {});
}

function press(code: string, octave: number): void {
  const project = currentProject();
  const pitch = pitchOfTypingKey(code, octave);
  if (!project || pitch === null || held.has(code)) return;
  const key: HeldKey = { pitch, project, octave, track: soundingTrack() };
  held.set(code, key);
  showPressed();
  if (useRecording.getState().step.on) chord.push(pitch);
  startMusicAudio().then(
    () => {
      // The key may be up again before the sound runs.
      if (held.get(code) === key) sound(code, key, true);
    },
    () => {},
  );
}

function release(code: string): void {
  const key = held.get(code);
  if (!key) return;
  held.delete(code);
  showPressed();
  sound(code, key, false);
  if (held.size > 0 || chord.length === 0) return;
  const pitches = chord;
  chord = [];
  if (useRecording.getState().step.on) void sendStep(pitches);
}

/** Ends whatever is held: the window, the mode or the song has changed. */
function releaseAll(): void {
  chord = [];
  for (const code of [...held.keys()]) release(code);
}

const STEP_KEYS: Record<string, () => unknown> = {
  Period: () => sendStep([]),
  Comma: () => sendStep([], true),
};

const direction = (event: KeyboardEvent, up: string, down: string) =>
  Number(matchShortcut(placeOf(event), up)) - Number(matchShortcut(placeOf(event), down));

/** The keys of music typing. The other letters rest meanwhile: between those that play, a slip must not edit anything. */
export function typingKeyDown(event: KeyboardEvent): boolean {
  const { code, metaKey, ctrlKey, altKey, repeat } = event;
  if (!isActive() || metaKey || ctrlKey || altKey) return false;
  const { settings, step } = useRecording.getState();
  const octaves = direction(event, 'music.typing.octaveUp', 'music.typing.octaveDown');
  const louder = direction(event, 'music.typing.velUp', 'music.typing.velDown');
  const stepKey = step.on ? STEP_KEYS[code] : undefined;
  const isOurs = octaves !== 0 || louder !== 0 || stepKey !== undefined || pitchOfTypingKey(code) !== null;
  if (!isOurs) return /^[A-Z]$/.test(keyName(event));
  event.preventDefault();
  if (repeat) return true;
  if (stepKey) stepKey();
  else if (octaves !== 0) setRecordSettings({ octave: clamp(settings.octave + octaves, -3, 3) });
  else if (louder !== 0)
    setRecordSettings({ velocity: Math.round(clamp(settings.velocity + louder / 10, 0.1, 1) * 10) / 10 });
  else press(code, settings.octave);
  return true;
}

export const typingKeyUp = ({ code }: KeyboardEvent): void => release(code);

export function setTyping(typing: boolean): void {
  if (!typing) releaseAll();
  setRecordSettings({ typing });
}

/** Switches typing on or off, whether or not it is active. */
export function toggleTypingKey(event: KeyboardEvent): boolean {
  if (!matchShortcut(event, 'music.typing') || !canType()) return false;
  event.preventDefault();
  if (!event.repeat) setTyping(!useRecording.getState().settings.typing);
  return true;
}

/** Held notes end with the window's focus, the mode and the song. */
export function followHeldNotes(): void {
  window.addEventListener('blur', releaseAll);
  useAppStore.subscribe((now, before) => {
    if (now.mode !== before.mode || now.screen !== before.screen) releaseAll();
  });
  useMusicSession.subscribe((now, before) => {
    if (now.project === before.project) return;
    releaseAll();
    useRecording.setState({ step: { on: false, tick: 0 } });
  });
}
