import { PROJECT_ROW } from '@lumivane/core/music';
import type { Context, Song } from '../engine/index.ts';
import { playbackOf } from '../sound/index.ts';

/** A note that somebody has played; times are those of the engine's clock. */
export interface Played {
  pitch: number;
  /** 1 to 127 */
  velocity: number;
  on: number;
  /** Absent while the key is down. */
  off?: number;
  /** The sample of the song at which it began, if that was playing. */
  sample?: number;
}

/** For so long what was played can still be captured. */
const REMEMBERED_MS = 120_000;
/** A key whose release never comes, because its window or its device is gone, ends by itself. */
const LONGEST_SECONDS = 60;

/** The keys that are down, wherever they are pressed, and what was played lately. */
class Performance {
  /** Where keys sound that name no track; the recorder's tracks while it records. */
  live: readonly string[] = [];
  private readonly context: Context;
  private readonly song: Song;
  private readonly held = new Map<string, { note: Played; tracks: readonly string[] }>();
  private readonly listeners = new Set<(note: Played) => void>();
  private recent: Played[] = [];

  constructor(context: Context, song: Song) {
    this.context = context;
    this.song = song;
    song.onClose(() => this.releaseAll());
  }

  /** Tracks that are armed or heard with their input, else the first that can play. */
  private tracks(): string[] {
    const { tracks, project } = this.song.tables;
    const instruments = project[PROJECT_ROW].trackOrder.filter((id) => tracks[id]?.kind === 'instrument');
    const chosen = instruments.filter((id) => {
      const { armed, monitor = 'off' } = tracks[id].record ?? {};
      return armed || monitor !== 'off';
    });
    return chosen.length > 0 ? chosen : instruments.slice(0, 1);
  }

  /** `key` names the key until it is let go of: another octave may have been chosen meanwhile. */
  async press(key: string, pitch: number, velocity: number, track?: string): Promise<void> {
    this.release(key);
    const named = track !== undefined && this.song.tables.tracks[track]?.kind === 'instrument' ? [track] : undefined;
    const tracks = this.live.length > 0 ? this.live : (named ?? this.tracks());
    const playback = playbackOf(this.context, this.song);
    const on = this.context.clockMs();
    const sample = playback.sampleAt(on);
    const strength = Math.min(Math.max(Math.round(velocity), 1), 127);
    const note: Played = { pitch, velocity: strength, on, ...(sample !== undefined && { sample }) };
    this.held.set(key, { note, tracks });
    this.recent = this.recent.filter(({ off = on }) => on - off < REMEMBERED_MS);
    this.recent.push(note);
    for (const listener of this.listeners) listener(note);
    this.context.ports.emit({ ev: 'recording', project: this.song.id, kind: 'played', data: { tracks } });
    const message = { do: 'key', pitch, down: true, velocity: strength, seconds: LONGEST_SECONDS } as const;
    await Promise.all(tracks.map((one) => playback.tell({ ...message, track: one })));
    // Let go of while the audio was still starting.
    if (note.off !== undefined && !this.sounds(pitch)) this.silence(pitch, tracks);
  }

  private sounds(pitch: number): boolean {
    return [...this.held.values()].some(({ note }) => note.pitch === pitch);
  }

  private silence(pitch: number, tracks: readonly string[]): void {
    const playback = playbackOf(this.context, this.song);
    for (const track of tracks) void playback.tell({ do: 'key', track, pitch, down: false, velocity: 0 });
  }

  release(key: string): void {
    const held = this.held.get(key);
    if (!held) return;
    this.held.delete(key);
    held.note.off = this.context.clockMs();
    if (!this.sounds(held.note.pitch)) this.silence(held.note.pitch, held.tracks);
  }

  /** Lets go of every key, or of those whose names begin so. */
  releaseAll(prefix = ''): void {
    for (const key of [...this.held.keys()]) if (key.startsWith(prefix)) this.release(key);
  }

  /** Hears of each note when it begins; its end is written into it later. */
  onNote(listener: (note: Played) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** The last phrase, without what lies further back than a pause, or than so many seconds. */
  lastPhrase(seconds: number, pauseMs = 4000): Played[] {
    const now = this.context.clockMs();
    const notes = this.recent.filter(({ on }) => now - on <= seconds * 1000);
    let first = notes.length;
    for (let start = Number.POSITIVE_INFINITY; first > 0; first--) {
      const { on, off = now } = notes[first - 1];
      if (start - off > pauseMs && start !== Number.POSITIVE_INFINITY) break;
      start = Math.min(start, on);
    }
    return notes.slice(first);
  }

  /** Once a track has got it. */
  forgetPhrase(): void {
    this.recent = [];
  }
}

const performances = new WeakMap<Song, Performance>();

export function performanceOf(context: Context, song: Song): Performance {
  let performance = performances.get(song);
  if (!performance) {
    performance = new Performance(context, song);
    performances.set(song, performance);
  }
  return performance;
}
