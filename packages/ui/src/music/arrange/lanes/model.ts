import {
  audioClipEndTick,
  type BarMap,
  barAt,
  barStartTick,
  bpmAt,
  buildBarMap,
  buildTimeMap,
  MASTER,
  PROJECT_ROW,
  type ProjectRow,
  type TempoSegment,
  type TimeMap,
  tempoSegments,
} from '@lumivane/core/music';
import type { MirrorChange, ProjectMirror } from '@lumivane/tessik-client/mirror';
import { FOLDER_TAB, isTrackRow, visibleTrackRows } from '../../state/index.ts';

export interface PlacedClip {
  id: string;
  startTick: number;
  endTick: number;
  name: string;
  /** Another one when what the clip shows has changed. */
  rev: string;
}

export interface TrackClips {
  clips: PlacedClip[];
  audio: PlacedClip[];
  slot: number;
}

/** By which the files of recordings differ from each other. */
const RECORDED_AT = / \d{4}(-\d\d){5}-[\da-f]{4}(?=$| \d+$)/;
const EMPTY: TrackClips = { clips: [], audio: [], slot: 0 };
const NONE: ReadonlySet<string> = new Set();

/** The song as the lanes draw it. Follows the mirror, and builds again only the tracks that changed. */
export class ArrangeModel {
  order: readonly string[] = [];
  barMap: BarMap;
  timeMap: TimeMap;
  tempo: TempoSegment[];
  readonly #mirror: ProjectMirror;
  readonly #tracks = new Map<string, TrackClips>();
  readonly #revs = new Map<string, number>();
  #project: ProjectRow;
  /** Counts the changes of tempo and meter, which move everything within the clips. */
  #timing = 0;

  constructor(mirror: ProjectMirror) {
    this.#mirror = mirror;
    this.#project = this.#row();
    this.barMap = buildBarMap(this.#project.timelineMap, this.#project.metadata.ppq);
    this.tempo = tempoSegments(this.#project.timelineMap, this.barMap);
    this.timeMap = buildTimeMap(this.#project.timelineMap, this.barMap, this.#project.metadata.sampleRate);
    this.#readOrder();
  }

  /** The strips that are no track's; the master comes last. */
  buses(): string[] {
    const ids = this.#mirror.list('strips').flatMap(({ id }) => (this.#mirror.getRow('tracks', id) ? [] : id));
    return [...ids.filter((id) => id !== MASTER), MASTER];
  }

  get endTick(): number {
    return barStartTick(this.barMap, this.barMap.totalBars + 1);
  }

  bpmAt = (tick: number): number => bpmAt(this.tempo, tick);

  track(id: string): TrackClips {
    if (!isTrackRow(id)) return EMPTY;
    let placed = this.#tracks.get(id);
    if (!placed) {
      placed = this.#place(id);
      this.#tracks.set(id, placed);
    }
    return placed;
  }

  /** The clip with its track, wherever it lies. */
  clip(id: string): (PlacedClip & { trackId: string; audio: boolean }) | null {
    const audio = this.#mirror.getRow('audioClips', id);
    const trackId = audio?.trackId ?? this.#mirror.getRow('clips', id)?.trackId;
    if (trackId === undefined) return null;
    const track = this.track(trackId);
    const placed = (audio ? track.audio : track.clips).find((clip) => clip.id === id);
    return placed ? { ...placed, trackId, audio: audio !== undefined } : null;
  }

  /** Takes in a change; gives the tracks that the lanes now show otherwise, or `all`. */
  update(change: MirrorChange): ReadonlySet<string> | 'all' {
    const { tables, tracks, reset } = change;
    const shows = ['clips', 'notes', 'audioClips', 'tracks', 'project', 'motifs'] as const;
    if (!reset && !shows.some((table) => tables.has(table))) return NONE;
    const content = reset || tables.has('clips') || tables.has('notes') || tables.has('audioClips');
    for (const [id, { all, lo, hi }] of tracks) {
      if (content) this.#touch(id, all ? [1, Number.POSITIVE_INFINITY] : [lo, hi]);
      this.#tracks.delete(id);
    }
    const row = this.#row();
    const { timelineMap: timeline, trackOrder, mixer } = this.#project;
    const sameRows = row.trackOrder === trackOrder && row.mixer?.folders === mixer?.folders;
    const isLocal = !reset && sameRows && row.timelineMap === timeline;
    if (reset || row.timelineMap !== this.#project.timelineMap) {
      this.barMap = buildBarMap(row.timelineMap, row.metadata.ppq);
      this.tempo = tempoSegments(row.timelineMap, this.barMap);
      this.timeMap = buildTimeMap(row.timelineMap, this.barMap, row.metadata.sampleRate);
      const { meterChanges, tempoAutomation } = this.#project.timelineMap;
      const { timelineMap } = row;
      if (reset || timelineMap.meterChanges !== meterChanges || timelineMap.tempoAutomation !== tempoAutomation)
        this.#timing++;
      this.#tracks.clear();
    }
    this.#project = row;
    if (!isLocal) this.#readOrder();
    return isLocal ? new Set(tracks.keys()) : 'all';
  }

  /** What the clip shows is to be drawn anew, such as a waveform of which more has come. Gives its track. */
  redraw(clipId: string): string | undefined {
    this.#revs.set(clipId, (this.#revs.get(clipId) ?? 0) + 1);
    const trackId = this.#mirror.getRow('audioClips', clipId)?.trackId;
    if (trackId !== undefined) this.#tracks.delete(trackId);
    return trackId;
  }

  #row = (): ProjectRow =>
    this.#mirror.getRow('project', PROJECT_ROW) ?? {
      metadata: { title: '', ppq: 960, sampleRate: 48_000 },
      timelineMap: { totalBars: 1, meterChanges: [], tempoAutomation: [] },
      trackOrder: [],
    };

  #readOrder(): void {
    this.order = visibleTrackRows(this.#project.trackOrder, this.#project.mixer?.folders);
  }

  /** Clips that reach into changed bars show something else. A note may have gone, so the clips are found by their bars. */
  #touch(track: string, [first, last]: [number, number]): void {
    for (const id of this.#mirror.clipIdsOfTrack(track)) {
      const clip = this.#mirror.getRow('clips', id);
      if (clip && clip.startBar <= last && clip.endBar >= first) this.#revs.set(id, (this.#revs.get(id) ?? 0) + 1);
    }
  }

  #place(id: string): TrackClips {
    const mirror = this.#mirror;
    const track = mirror.getRow('tracks', id);
    if (!track) return EMPTY;
    const clips = mirror.clipIdsOfTrack(id).flatMap((clipId): PlacedClip[] => {
      const clip = mirror.getRow('clips', clipId);
      if (!clip) return [];
      const startTick = barStartTick(this.barMap, clip.startBar);
      const endTick = barStartTick(this.barMap, clip.endBar + 1);
      const name = clip.motifRef?.motifId ?? track.name;
      return [{ id: clipId, startTick, endTick, name, rev: this.#revOf(clipId) }];
    });
    const audio: PlacedClip[] = [];
    if (track.kind === 'audio') {
      for (const clip of mirror.list('audioClips')) {
        if (clip.trackId !== id) continue;
        const endTick = audioClipEndTick(clip, this.tempo, this.barMap.ppq);
        const file = clip.source.path.replace(/^.*[/\\]/, '').replace(/\.[^.]+$/, '');
        const name = file.replace(RECORDED_AT, '');
        const trim = `${clip.offsetSamples}/${clip.lengthSamples}`;
        audio.push({ id: clip.id, startTick: clip.startTick, endTick, name, rev: this.#audioRev(clip.id, trim) });
      }
    }
    const byStart = (a: PlacedClip, b: PlacedClip) => a.startTick - b.startTick;
    const slot = track.colorSlot ?? Math.max(0, mirror.trackOrder().indexOf(id));
    return { clips: clips.sort(byStart), audio: audio.sort(byStart), slot };
  }

  readonly #trims = new Map<string, string>();

  /** A waveform changes with the part of the sound that the clip plays, not with its place. */
  #audioRev(id: string, trim: string): string {
    const former = this.#trims.get(id);
    if (former !== trim) this.#trims.set(id, trim);
    if (former !== undefined && former !== trim) this.#revs.set(id, (this.#revs.get(id) ?? 0) + 1);
    return this.#revOf(id);
  }

  #revOf = (id: string): string => `${this.#timing}.${this.#revs.get(id) ?? 0}`;
}

export const barOf = (map: BarMap, tick: number): number => barAt(map, Math.max(0, tick)).bar;
export const folderOf = (row: string): string => row.slice(FOLDER_TAB.length);
