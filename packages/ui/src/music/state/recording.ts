import type { MicStatus } from '@lumivane/core/channels';
import type { AudioDevice, RecordingStatus, TrackRow } from '@lumivane/core/music';
import { create } from 'zustand';
import { preference } from '../../kit/preferences/index.ts';
import { clamp } from './dimensions.ts';

export interface RecordSettings {
  /** In bars. */
  countIn: number;
  preRoll: number;
  punch: 'off' | 'manual' | 'range';
  punchRange: [number, number] | null;
  loopRec: boolean;
  /** How a take of notes joins those that are there. */
  midiMode: 'overdub' | 'replace' | 'takes';
  inputDevice: string | null;
  /** The computer's keys play notes. */
  typing: boolean;
  octave: number;
  velocity: number;
}

const whole = (value: unknown, min: number, max: number, fallback: number) =>
  typeof value === 'number' && Number.isInteger(value) && value >= min && value <= max ? value : fallback;

function rangeOf(value: unknown): [number, number] | null {
  const [start, end] = Array.isArray(value) ? value : [];
  return typeof start === 'number' && typeof end === 'number' && start >= 0 && end > start ? [start, end] : null;
}

export function normalizeRecordSettings(stored: unknown): RecordSettings {
  const fields = (typeof stored === 'object' && stored !== null ? stored : {}) as Record<string, unknown>;
  const { punch, midiMode, inputDevice, velocity } = fields;
  return {
    countIn: whole(fields.countIn, 0, 2, 1),
    preRoll: whole(fields.preRoll, 0, 2, 0),
    punch: punch === 'manual' || punch === 'range' ? punch : 'off',
    punchRange: rangeOf(fields.punchRange),
    loopRec: fields.loopRec === true,
    midiMode: midiMode === 'replace' || midiMode === 'takes' ? midiMode : 'overdub',
    inputDevice: typeof inputDevice === 'string' && inputDevice !== '' ? inputDevice : null,
    typing: fields.typing === true,
    octave: whole(fields.octave, -3, 3, 0),
    velocity:
      typeof velocity === 'number' && Number.isFinite(velocity) ? Math.round(clamp(velocity, 0.1, 1) * 10) / 10 : 0.8,
  };
}

const stored = preference<RecordSettings>(
  'music-recording',
  normalizeRecordSettings(undefined),
  normalizeRecordSettings,
);

/** What recording offers to the head of a track. */
export interface ArmActions {
  /** With its group, unless told otherwise. */
  arm(trackId: string, on: boolean, ungrouped: boolean): void;
  /** Goes on to the next way of hearing the input. */
  cycleMonitor(track: TrackRow): void;
  openMenu(trackId: string, x: number, y: number): void;
}

export interface RecordingState {
  /** Recording works on this computer. */
  supported: boolean;
  phase: RecordingStatus['phase'];
  /** What the engine records now. */
  engine: RecordingStatus['engine'] | null;
  /** Recordings that the song never got. */
  recover: RecordingStatus['recover'] | null;
  folder: string | null;
  /** How often the loop has been recorded, with this time. */
  pass: number;
  /** The inputs are being listened to. */
  capturing: boolean;
  midiStarted: boolean;
  midiError: string | null;
  midiInputs: readonly string[];
  mic: MicStatus | null;
  /** Inputs, while their list shows. */
  devices: readonly AudioDevice[] | null;
  settingsOpen: { x: number; y: number } | null;
  /** The measuring of the latency: explained, running, or done. */
  calib: { step: 1 | 2 | 3; result: { latencyMs: number } | null; error: string | null } | null;
  /** Null until recording has loaded. */
  arming: ArmActions | null;
  settings: RecordSettings;
  /** Where the next step is written, while notes are entered step by step. */
  step: { on: boolean; tick: number };
  /** The panel that quantises what was just played. */
  quantOpen: boolean;
  /** The lane chosen below the piano roll. */
  lane: string;
}

export const useRecording = create<RecordingState>()(() => ({
  supported: false,
  phase: 'off',
  engine: null,
  recover: null,
  folder: null,
  pass: 1,
  capturing: false,
  midiStarted: false,
  midiError: null,
  midiInputs: [],
  mic: null,
  devices: null,
  settingsOpen: null,
  calib: null,
  arming: null,
  settings: stored.get(),
  step: { on: false, tick: 0 },
  quantOpen: false,
  lane: 'velocity',
}));

export function setRecordSettings(changes: Partial<RecordSettings>): void {
  const settings = normalizeRecordSettings({ ...useRecording.getState().settings, ...changes });
  useRecording.setState({ settings });
  stored.set(settings);
}
