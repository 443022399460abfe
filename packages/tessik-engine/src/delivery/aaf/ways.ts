import {
  type AudioClipRow,
  barStartTick,
  buildBarMap,
  buildTimeMap,
  PROJECT_ROW,
  sampleOfTick,
  type Tables,
  type Texts,
  type TimeMap,
} from '@lumivane/core/music';
import { placeOf, type Song } from '../../engine/index.ts';
import { gainOf } from '../../signal/index.ts';
import { piecesOf } from '../../sound/index.ts';
import { isConverted } from '../../voices/index.ts';
import { overlapsOf, type Span } from './sequence.ts';
import { readWav, type WavFile } from './wav-file.ts';

/** A stretch of a recording that stays as it is. */
export interface SourceClip extends Span {
  wav: WavFile;
  offset: number;
  gain: number;
}

/** How a track goes into the file: as its recordings, or as what they and its notes come to. */
export interface Way {
  id: string;
  name: string;
  /** Why its sound must be rendered; nothing when its recordings say it all. */
  why: Texts[];
  clips: SourceClip[];
  /** Its fader, pan or mute move: they are part of what is rendered. */
  isAutomated: boolean;
  hasNotes: boolean;
  /** It has effects that don't come along. */
  losesEffects: boolean;
}

export type SongState = Pick<Song, 'folder' | 'tables' | 'version'>;

/** Clips lie on whole ticks: where one goes on right after another, they may lie so far apart, or overlap. */
const NEAR_TICKS = 1.1;

/** Whether the strip's own values change while the song plays. */
export function isAutomated({ lanes, controlPoints, project }: Tables, id: string, param?: string): boolean {
  if (project[PROJECT_ROW].mixer?.strips?.[id]?.automation === 'off') return false;
  const moving = new Set(Object.values(controlPoints).map(({ laneId }) => laneId));
  return Object.values(lanes).some(
    ({ id: lane, target, off }) =>
      !off &&
      target.kind === 'strip' &&
      target.stripId === id &&
      (!param || target.param === param) &&
      moving.has(lane),
  );
}

/** Lets clips that follow one another closely meet exactly. */
function meet(clips: readonly (SourceClip & { near: number })[]): SourceClip[] {
  const met: SourceClip[] = [];
  for (const { near, ...clip } of clips) {
    const before = met.at(-1);
    const gap = before ? clip.start - before.start - before.length : 0;
    if (before && gap !== 0 && Math.abs(gap) <= near) {
      const goesOn = before.wav === clip.wav && Math.abs(before.offset + before.length - clip.offset) <= 1;
      if (goesOn) clip.start -= gap;
      else if (gap < 0) before.length += gap;
    }
    met.push(clip);
  }
  return met;
}

/** Looks through a song's tracks, and into each recording once. */
export class Ways {
  /** Recordings that would be heard and aren't there. */
  readonly lost = new Set<string>();
  private readonly song: SongState;
  private readonly withInserts: boolean;
  /** Where the song's last bar ends. */
  readonly end: number;
  private readonly time: TimeMap;
  private readonly wavs = new Map<string, Promise<WavFile | undefined>>();

  constructor(song: SongState, withInserts: boolean) {
    const { metadata, timelineMap } = song.tables.project[PROJECT_ROW];
    this.song = song;
    this.withInserts = withInserts;
    const bars = buildBarMap(timelineMap, metadata.ppq);
    this.time = buildTimeMap(timelineMap, bars, metadata.sampleRate);
    this.end = Math.round(sampleOfTick(this.time, barStartTick(bars, bars.totalBars + 1)));
  }

  async of(id: string): Promise<Way> {
    const { tracks, strips, clips, notes, audioClips, project } = this.song.tables;
    const track = tracks[id];
    const why: Texts[] = [];
    const isFrozen = project[PROJECT_ROW].mixer?.strips?.[id]?.frozenPath !== undefined;
    const own = new Set(Object.values(clips).flatMap((clip) => (clip.trackId === id ? clip.id : [])));
    const hasNotes = track.kind !== 'audio' && Object.values(notes).some(({ clipId }) => own.has(clipId));
    const automated = isAutomated(this.song.tables, id);
    const hasEffects = !isFrozen && strips[id]?.inserts?.some(({ bypass }) => !bypass) === true;
    if (isFrozen) why.push({ zh: '冻结了', en: 'frozen' });
    else if (hasNotes)
      why.push(track.kind === 'vocal' ? { zh: '歌声', en: 'singing' } : { zh: '乐器', en: 'instrument' });
    if (!isFrozen && isConverted(track)) why.push({ zh: '换了声线', en: 'another voice' });
    if (this.withInserts && hasEffects) why.push({ zh: '插入效果', en: 'insert effects' });
    if (automated) why.push({ zh: '音量、声像或静音有自动化', en: 'automated volume, pan or mute' });
    const rows = Object.values(audioClips).filter(({ trackId }) => trackId === id);
    const recordings = isFrozen ? [] : await this.recordingsOf(rows, why);
    return {
      id,
      name: track.name,
      why,
      clips: recordings,
      isAutomated: automated,
      hasNotes,
      losesEffects: hasEffects && !this.withInserts,
    };
  }

  private async recordingsOf(rows: AudioClipRow[], why: Texts[]): Promise<SourceClip[]> {
    const { sampleRate } = this.time;
    const found: (SourceClip & { near: number })[] = [];
    const reasons = new Map<string, Texts>();
    const because = (zh: string, en: string) => void reasons.set(en, { zh, en });
    for (const row of rows) {
      const start = sampleOfTick(this.time, row.startTick);
      const [piece, ...others] = piecesOf(row, start, this.time);
      if (row.loopMode?.followTempo) because('跟着速度伸缩', 'follows the tempo');
      if (others.length > 0) because('由几个 take 拼成', 'joined from several takes');
      if (piece.tuning?.length) because('修过音', 'retuned');
      if (row.timing) because('挪过时间', 'moved in time');
      const wav = await this.wavAt(piece.path);
      if (!wav || wav.sampleRate !== sampleRate)
        because(`录音不是 ${sampleRate / 1000} kHz 的 WAV`, `not a WAV file at ${sampleRate / 1000} kHz`);
      if (!wav) continue;
      const from = Math.round(piece.start);
      const offset = Math.round(piece.offset);
      const length = Math.min(Math.round(piece.end) - from, wav.frames - offset);
      const near = Math.ceil(sampleOfTick(this.time, row.startTick + NEAR_TICKS) - start);
      if (length > 0) found.push({ start: from, length, offset, wav, gain: gainOf(row.gainDb ?? 0), near });
    }
    const clips = meet(found.sort((a, b) => a.start - b.start));
    if (!overlapsOf(clips)) because('片段叠在一起', 'clips lie on top of each other');
    why.push(...reasons.values());
    return clips;
  }

  private wavAt(path: string): Promise<WavFile | undefined> {
    const place = placeOf(this.song.folder, path);
    let wav = this.wavs.get(place);
    if (!wav) {
      wav = readWav(place).catch((error: NodeJS.ErrnoException) => {
        if (error.code !== 'ENOENT') throw error;
        this.lost.add(path);
        return undefined;
      });
      this.wavs.set(place, wav);
    }
    return wav;
  }
}
