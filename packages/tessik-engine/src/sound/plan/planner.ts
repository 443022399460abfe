/*
 * Turns a song's tables into the plan that is played: notes, clips and clicks placed in samples,
 * and strips with their automation in ticks. A call to `plan` first brings bars and time up to
 * date, then gathers the rows that a track or strip depends on, and `keep` reuses the former plan
 * if they are the same objects. Material that isn't ready marks a plan as waiting, so a later call
 * makes it again even from equal rows. Sound found to be gone stays so in a kept plan until
 * `lookAgain` drops it.
 */
import { existsSync } from 'node:fs';
import {
  type AssetReference,
  type AudioClipRow,
  type BarMap,
  barStartTick,
  beatTicks,
  buildBarMap,
  buildTimeMap,
  type ControlPointRow,
  type EffectNode,
  fileOfEffect,
  type InstrumentSetting,
  type LaneRow,
  MASTER,
  type MeterKind,
  type NoteRow,
  PROJECT_ROW,
  type ProjectRow,
  type StripRow,
  sampleOfTick,
  type Tables,
  type TimeMap,
  type TrackRow,
  tickOfSample,
} from '@lumivane/core/music';
import type { Found, MadeSound, MaterialRequest } from '../../material/index.ts';
import { type Sampled, Samplers, type Tempo, type Use } from '../../samplers/index.ts';
import type { OtherVoice } from '../../voices/index.ts';
import { storedAmp } from '../effects/index.ts';
import { controllerOf, type Program } from '../instruments/index.ts';
import { joinClips, planAudioClip } from './audio-clips.ts';
import { type Conversions, OtherVoices } from './other-voices.ts';
import { type RowsOf, rowsIn } from './owners.ts';
import type {
  BeatPlan,
  ClipPlan,
  InsertPlan,
  Lane,
  LostClip,
  NotePlan,
  SongPlan,
  StripPlan,
  TrackPlan,
} from './types.ts';
import { isSung, Singers, type SungPlan } from './vocal.ts';

export type FindMaterial = (request: MaterialRequest) => Found;
export type FindSound = (request: MaterialRequest | MadeSound) => Found;

/**
 * `rows` has to name whatever part of the song the plan was made from: a value that `make` reads
 * but that isn't listed here could change without the plan being made again.
 */
interface Kept<Plan> {
  rows: unknown[];
  plan: Plan;
  /** Lacks material that is not ready yet. */
  waits: boolean;
}

/**
 * Compares by identity, which is quick but relies on a changed row being a new object. The lengths
 * come first, since `every` alone would take [x] to equal [x, y].
 */
const sameRows = (a: unknown[], b: unknown[]) => a.length === b.length && a.every((row, index) => row === b[index]);

/** Where the file of a sound lies. */
export type Locate = (asset: AssetReference) => string;

export function programOf(instrument: InstrumentSetting | undefined, locate: Locate = ({ path }) => path): Program {
  const { engine, preset, asset, program, bank } = instrument ?? { engine: 'synth' as const };
  // Tested against undefined and not for truth, so that program 0 and bank 0 are kept. Absent
  // numbers leave no key at all.
  const numbers = { ...(program !== undefined && { program }), ...(bank !== undefined && { bankNumber: bank }) };
  if (engine === 'synth' || !asset) return { ...numbers, ...(preset !== undefined && { name: preset }) };
  return { ...numbers, bank: locate(asset) };
}

/**
 * The four arrays run in parallel: index i is the same note in each. Notes without a pitch are
 * left out, and the rest are sorted by start, then by end.
 */
function notePlan(notes: NoteRow[], bars: BarMap, time: TimeMap): NotePlan {
  const placed = notes
    .filter((note) => note.midiPitch !== undefined)
    .map((note) => {
      const tick = barStartTick(bars, note.bar) + note.onsetTickInBar;
      const on = Math.round(sampleOfTick(time, tick));
      // The end is rounded from its own tick, so a note that ends where another begins meets it on
      // the same sample. A note too short to span a sample still gets one: on 24000, off 24001.
      return { note, on, off: Math.max(on + 1, Math.round(sampleOfTick(time, tick + note.durationTicks))) };
    })
    .sort((a, b) => a.on - b.on || a.off - b.off);
  // Pitch and velocity are clamped before they are stored, because a `Uint8Array` wraps: 300 would
  // become 44. Velocity stops at 1, as MIDI takes a note-on of velocity 0 for a note-off.
  return {
    on: Float64Array.from(placed, ({ on }) => on),
    off: Float64Array.from(placed, ({ off }) => off),
    pitch: Uint8Array.from(placed, ({ note }) => Math.min(Math.max(Math.round(note.midiPitch!), 0), 127)),
    velocity: Uint8Array.from(placed, ({ note }) => Math.min(Math.max(Math.round(note.velocity), 1), 127)),
  };
}

/** The tempo at which most of the notes are played. */
function tempoOf({ on }: Pick<NotePlan, 'on'>, time: TimeMap, ppq: number): Tempo {
  const { sampleRate } = time;
  // Counts the ticks in the tenth of a second after the sample. With 960 ticks to a beat, 192
  // ticks give 60 * 192 * 10 / 960 = 120 bpm.
  const bpmAt = (sample: number) =>
    (60 * (tickOfSample(time, sample + sampleRate / 10) - tickOfSample(time, sample)) * 10) / ppq;
  // A typed array sorts by number, where a plain array would sort as text and put 120 before 90.
  // Without notes, the tempo at the song's start is used.
  const tempi = Float64Array.from(on.length > 0 ? on : [0], bpmAt).sort();
  // Takes the middle value, the upper one of an even count: 90, 90, 120 gives 90, while 90, 90,
  // 120, 120 gives 120. Rounding to six decimals removes floating-point noise, so that equal tempi
  // come out equal.
  return { bpm: Math.round(tempi[tempi.length >> 1] * 1e6) / 1e6, sampleRate };
}

function useOf(notes: NotePlan, controllers: Lane[], time: TimeMap, ppq: number): Use {
  const { pitch, velocity } = notes;
  const moved = controllers.flatMap(({ target }) =>
    target.kind === 'controller' ? (controllerOf(target.controller)?.number ?? []) : [],
  );
  // The tempo is a function, so that the sorting in `tempoOf` is done only if it is asked for.
  return { pitch, velocity, moves: new Set(moved), tempo: () => tempoOf(notes, time, ppq) };
}

function beatPlan(bars: BarMap, time: TimeMap): BeatPlan {
  const samples: number[] = [];
  const accents: number[] = [];
  // Counting on for a while past the end, for who records there.
  for (let bar = 1; bar <= bars.totalBars + 64; bar++) {
    const end = barStartTick(bars, bar + 1);
    // Taken per bar, as the meter may change. In a bar of four beats the loop below gives the
    // accents 1, 0, 0, 0 and stops short of the next bar's first tick, which that bar adds itself.
    const step = beatTicks(bars, bar);
    for (let tick = barStartTick(bars, bar), first = true; tick < end; tick += step, first = false) {
      // Converted from the tick and not by adding up rounded steps, so that rounding errors don't
      // pile up over a long song.
      samples.push(Math.round(sampleOfTick(time, tick)));
      accents.push(first ? 1 : 0);
    }
  }
  return { samples: Float64Array.from(samples), accents: Uint8Array.from(accents) };
}

/** Makes from a song's tables what is played, and again only what a change touches. */
export class Planner {
  private readonly findMaterial: FindSound;
  private readonly locate: Locate;
  private readonly samplers: Samplers;
  private readonly singers: Singers;
  private readonly conversions: Conversions | null;
  private readonly otherVoices: OtherVoices | null;
  private readonly tracks = new Map<string, Kept<TrackPlan>>();
  private readonly strips = new Map<string, Kept<StripPlan>>();
  /**
   * What `bars`, `time` and `beats` were last laid from, as text. The three are replaced together,
   * and are unset until `plan` or `timeOf` has run.
   */
  private timeline = '';
  private bars!: BarMap;
  private time!: TimeMap;
  private beats!: BeatPlan;

  /** `playhead` tells the tick around which sound is needed first. */
  constructor(
    findMaterial: FindSound = () => 'missing',
    locate: Locate = ({ path }) => path,
    playhead: () => number = () => 0,
    conversions: Conversions | null = null,
  ) {
    this.findMaterial = findMaterial;
    this.locate = locate;
    this.samplers = new Samplers(findMaterial, locate);
    this.singers = new Singers(findMaterial, locate, playhead);
    this.conversions = conversions;
    // `this.time` is read when the function is called, not here, where it isn't laid yet; so it
    // also follows later tempo changes.
    this.otherVoices =
      conversions && new OtherVoices(findMaterial, conversions.piecesOf, () => sampleOfTick(this.time, playhead()));
  }

  /**
   * `waits` tells that material is missing; ask again when more of it is ready. With `touched`, only those tracks and
   * strips are looked at.
   */
  plan(
    tables: Tables,
    version = 0,
    { rowsOf = rowsIn(tables), touched }: { rowsOf?: RowsOf; touched?: ReadonlySet<string> | undefined } = {},
  ): { song: SongPlan; waits: string[] } {
    const project = tables.project[PROJECT_ROW];
    // Has to come before the rows are gathered: `this.time` is itself one of a track's rows, so a
    // new time map makes the tracks that are looked at anew.
    this.layTime(project);
    this.singers.keepOnly(project.trackOrder);
    // Holds the lanes that are off as well, and the lane row besides its points, so that switching
    // a lane or changing an empty one is noticed.
    const laneRows = (owner: string): unknown[] =>
      rowsOf('lanes', owner).flatMap((lane) => [lane, ...rowsOf('controlPoints', lane.id)]);
    const lanesOf = (owner: string): Lane[] =>
      rowsOf('lanes', owner)
        .filter((lane) => !lane.off)
        .map((lane) => laneOf(lane, rowsOf('controlPoints', lane.id)));

    const tracks = keep(
      this.tracks,
      project.trackOrder.filter((id) => tables.tracks[id]),
      touched,
      (id) => {
        const track = tables.tracks[id];
        const frozen = project.mixer?.strips?.[id]?.frozenPath;
        // While a track is frozen its notes, lanes and clips are not among its rows, so editing
        // them leaves this plan as it is.
        if (frozen) return { rows: [this.time, frozen], make: () => this.planFrozen(id, frozen) };
        const notes = rowsOf('clips', id).flatMap((clip) => rowsOf('notes', clip.id));
        const audio = rowsOf('audioClips', id);
        // Undefined for other kinds of track, so that a change of the song's language doesn't make
        // those again.
        const language = track.kind === 'vocal' ? project.metadata.primaryLanguage : undefined;
        // `this.time` stands for `this.bars` too, since `layTime` replaces both at once.
        const rows = [this.time, track, language, ...laneRows(id), ...notes, ...audio];
        const voice = this.conversions?.voiceOf(track);
        const make = () => {
          const lanes = lanesOf(id);
          const score = { track, notes, lanes, language, bars: this.bars, time: this.time };
          // The singers get the rows without the key of the other voice. Choosing another voice
          // thus makes the track's plan again, but leaves its phrases as they were read.
          const sung = track.kind === 'vocal' && this.singers.plan(score, rows);
          return this.planTrack(track, notes, audio, lanes, sung, voice);
        };
        // The voice is compared by its key. Giving or taking one away also changes the number of
        // rows.
        return { rows: voice ? [...rows, voice.key] : rows, make };
      },
    );
    const strips = keep(this.strips, Object.keys(tables.strips), touched, (id) => {
      const strip = tables.strips[id];
      const { mixer } = project;
      const extras = mixer?.strips?.[id];
      const meter = extras?.meter ?? mixer?.defaultMeter ?? 'sample_peak';
      // The extras are compared as text, so an equal object made anew doesn't count as a change.
      // Time is not among the rows, because nothing in a strip's plan is in samples.
      const rows = [strip, JSON.stringify(extras), meter, ...laneRows(id)];
      const readsLanes = extras?.automation !== 'off';
      return { rows, make: () => this.planStrip(strip, project, meter, readsLanes ? lanesOf(id) : []) };
    });
    // The end is where the bar after the last one would begin: with four bars of 4/4 at 120 bpm
    // and 48000 Hz, bar 5 starts at 8 seconds, or sample 384000.
    return {
      song: {
        version,
        sampleRate: this.time.sampleRate,
        time: this.time,
        beats: this.beats,
        end: Math.round(sampleOfTick(this.time, barStartTick(this.bars, this.bars.totalBars + 1))),
        tracks: tracks.plans,
        strips: strips.plans,
      },
      waits: [...tracks.waits, ...strips.waits],
    };
  }

  /**
   * Has samples decoded that only keys played by hand need, a few at each call, and gives those that there are. None when
   * nothing is left to do.
   */
  grow({ tracks }: Tables): Pick<Sampled, 'key' | 'materials'>[] {
    return Object.values(tracks).flatMap(({ instrument }) => (instrument && this.samplers.grow(instrument)) ?? []);
  }

  /** Makes the next plan look again for sound that was not there, or is gone from the cache. Tells whether any was. */
  lookAgain(): boolean {
    // The rows of such a track haven't changed, so `keep` would go on handing out its plan.
    // Besides what is marked as gone, this catches a sampled program with no material at all and
    // clips whose file has since vanished.
    const silent = [...this.tracks].filter(
      ([, { plan }]) =>
        plan.lost ||
        plan.missing ||
        plan.unsung ||
        plan.ownVoice ||
        (plan.program?.sampled && Object.keys(plan.program.sampled.materials).length === 0) ||
        plan.clips.some(({ material }) => !existsSync(material.file)),
    );
    // With no kept plan, the track is described and made by the next `plan`, even if it isn't in
    // `touched`.
    for (const [id] of silent) this.tracks.delete(id);
    // The samplers and singers remember what they found on their own, so dropping the plans alone
    // would bring back the same answer.
    if (silent.length > 0) {
      this.samplers.lookAgain();
      this.singers.lookAgain();
    }
    const dry = [...this.strips].filter(([, { plan }]) =>
      plan.inserts.some(({ missing, response }) => missing || (response && !existsSync(response.file))),
    );
    for (const [id] of dry) this.strips.delete(id);
    return silent.length + dry.length > 0;
  }

  /** What is still to be sung for this plan needn't be any more. */
  end(): void {
    this.singers.end();
    this.otherVoices?.end();
  }

  /** Where the song's ticks lie in time. */
  timeOf(tables: Tables): TimeMap {
    this.layTime(tables.project[PROJECT_ROW]);
    return this.time;
  }

  private layTime({ timelineMap, metadata }: ProjectRow): void {
    // Compared by content, so that a rewritten but equal timeline keeps the same `TimeMap` object,
    // and with it the tracks' plans.
    const timeline = JSON.stringify([timelineMap, metadata.ppq, metadata.sampleRate]);
    if (timeline === this.timeline) return;
    this.timeline = timeline;
    this.bars = buildBarMap(timelineMap, metadata.ppq);
    this.time = buildTimeMap(timelineMap, this.bars, metadata.sampleRate);
    this.beats = beatPlan(this.bars, this.time);
  }

  /** A frozen track plays what its notes, recordings and effects came to. */
  private planFrozen(id: string, path: string): Omit<Kept<TrackPlan>, 'rows'> {
    const material = this.findMaterial({ path });
    const found = typeof material === 'object' && { material, length: material.frames };
    const clips = found ? [{ ...found, start: 0, offset: 0, gain: 1, fadeIn: 0, fadeOut: 0 }] : [];
    // The length of a file that is gone isn't known, so the loss runs to infinity.
    const lost = material === 'missing' && { lost: [{ path, start: 0, end: Number.POSITIVE_INFINITY }] };
    const notes = notePlan([], this.bars, this.time);
    // 'missing' is a final answer and doesn't wait; only undefined, for material still on its way,
    // does.
    return { plan: { id, notes, controllers: [], clips, ...lost }, waits: !material };
  }

  private planTrack(
    track: TrackRow,
    notes: NoteRow[],
    audio: AudioClipRow[],
    lanes: Lane[],
    sung: SungPlan | false,
    voice: OtherVoice | undefined,
  ): Omit<Kept<TrackPlan>, 'rows'> {
    const lost: LostClip[] = [];
    // The callback fills `lost` while the clips are planned, so `lost` can be read only after
    // this. Lengths go from the recording's rate to the song's: 44100 samples at 44100 Hz become
    // 48000 at 48000 Hz.
    const clips = joinClips(audio, this.time, this.bars.ppq).map((clip) =>
      planAudioClip(clip, this.time, this.bars.ppq, (request) => {
        const found = this.findMaterial(request);
        const start = sampleOfTick(this.time, clip.startTick);
        const length = (clip.lengthSamples * this.time.sampleRate) / clip.source.sampleRate;
        if (found === 'missing') lost.push({ path: request.path, start, end: start + length });
        return found;
      }),
    );
    const plays = track.kind === 'instrument';
    // Sung notes are heard as clips, so they are left out here; otherwise they would be played as
    // well.
    const own = notePlan(sung ? [] : notes, this.bars, this.time);
    const controllers = lanes.filter(({ target }) => target.kind === 'controller');
    const { instrument } = track;
    const prepared =
      plays && instrument
        ? this.samplers.prepare(instrument, useOf(own, controllers, this.time, this.bars.ppq))
        : undefined;
    const asset = plays && track.instrument?.engine !== 'synth' && track.instrument?.asset;
    // If the instrument's own file is gone, that is reported in place of the single samples the
    // samplers lack.
    const isGone = asset && !existsSync(this.locate(asset));
    const missing = isGone ? [asset.path] : (prepared?.missing ?? []);
    const program = prepared ? { sampled: prepared.sampled } : programOf(track.instrument, this.locate);
    // Clips still waiting are dropped from what sounds, but stay undefined in `clips`, where
    // `waits` looks for them below.
    const recorded = clips.flatMap((made) => made ?? []);
    const sounding = [...recorded, ...(sung ? sung.clips : [])].sort((a, b) => a.start - b.start);
    // The order of the spreads matters: `sung` brings its own program and clips, and `inItsVoice`
    // comes last, so that its clips, which hold recordings and phrases together, replace those of
    // `sung`.
    const plan: TrackPlan = {
      id: track.id,
      ...(plays && { program }),
      notes: own,
      controllers,
      ...(prepared && { samples: { done: prepared.done, total: prepared.total } }),
      ...(lost.length > 0 && { lost }),
      ...(missing.length > 0 && { missing }),
      ...sung,
      ...this.inItsVoice(track.id, sounding, sung ? sung.singing : undefined, voice),
    };
    const isWhole = !prepared || prepared.done === prepared.total;
    // `isSung` looks at the finished plan, whose count includes the conversion to another voice,
    // so the track waits for that too.
    return { plan, waits: clips.includes(undefined) || !isWhole || !isSung(plan) };
  }

  private inItsVoice(
    trackId: string,
    clips: ClipPlan[],
    sung: TrackPlan['singing'],
    voice: OtherVoice | undefined,
  ): Pick<TrackPlan, 'clips' | 'singing' | 'ownVoice'> {
    const ownVoice = voice?.problem && { ownVoice: voice.problem };
    if (!voice?.convert) return { clips, ...ownVoice };
    // `otherVoices` is there whenever a voice is, as both come from `conversions`.
    const converted = this.otherVoices!.plan(trackId, clips, voice.convert);
    const { done, total } = converted.singing;
    // Singing and converting are counted together: 2 of 2 phrases sung and 1 of 3 converted gives
    // 3 of 5.
    return {
      clips: converted.clips,
      singing: { done: done + (sung?.done ?? 0), total: total + (sung?.total ?? 0) },
      ...ownVoice,
    };
  }

  /** What an effect's file holds; undefined while that is being read. */
  private madeOf(node: EffectNode): Pick<InsertPlan, 'response' | 'amp' | 'missing'> | undefined {
    const path = fileOfEffect(node);
    if (!path) return {};
    // A model is read on the spot and a failure caught, so it is either there or missing. A
    // response comes through `findMaterial` and may also be undefined, which makes the strip wait.
    if ('assetPath' in node) {
      try {
        return { amp: storedAmp(this.locate({ path })) };
      } catch {
        return { missing: path };
      }
    }
    const response = this.findMaterial({ path });
    return response && (response === 'missing' ? { missing: path } : { response });
  }

  private planStrip(
    strip: StripRow,
    project: ProjectRow,
    meter: MeterKind,
    lanes: Lane[],
  ): Omit<Kept<StripPlan>, 'rows'> {
    const pans = project.mixer?.strips?.[strip.id]?.sends;
    let waits = false;
    const frozen = project.mixer?.strips?.[strip.id]?.frozenPath !== undefined;
    // A frozen strip gets no inserts, since the frozen sound already holds its effects and they
    // would be heard twice. The callback also sets `waits`, so it has to run before the return.
    const inserts = (frozen ? [] : (strip.inserts ?? [])).map((insert): InsertPlan => {
      const made = this.madeOf(insert.node);
      if (!made) waits = true;
      return {
        id: insert.id,
        node: insert.node,
        bypass: insert.bypass ?? false,
        ...(insert.sidechain && { sidechain: insert.sidechain }),
        ...made,
      };
    });
    // The master has no output, as it would otherwise feed itself; a strip whose output isn't a
    // bus goes to the master. Controller lanes are left to the track's plan, and expression lanes
    // to the singers.
    const plan: StripPlan = {
      id: strip.id,
      kind: strip.kind,
      faderDb: strip.faderDb,
      pan: strip.pan ?? 0,
      mute: strip.mute ?? false,
      solo: strip.solo ?? false,
      ...(strip.id !== MASTER && { output: typeof strip.output === 'object' ? strip.output.bus : MASTER }),
      inserts,
      sends: (strip.sends ?? []).map((send) => ({
        bus: send.bus,
        levelDb: send.levelDb,
        pan: pans?.[send.id]?.pan ?? 0,
        mute: send.mute ?? false,
        tap: send.tap ?? 'post',
      })),
      lanes: lanes.filter(({ target }) => target.kind !== 'controller' && target.kind !== 'expression'),
      meter,
    };
    return { plan, waits };
  }
}

function laneOf({ target }: LaneRow, points: ControlPointRow[]): Lane {
  // Sorts a copy, so the caller's array keeps its order. Points on the same tick are ordered by
  // id, which makes the result independent of the order in which the rows arrive.
  const own = points.toSorted((a, b) => a.tick - b.tick || (a.id < b.id ? -1 : 1));
  return { target, points: own.map(({ tick, value, interp }) => ({ tick, value, interp })) };
}

/** Takes each plan from the kept ones whose rows are still the same, and makes the others. */
function keep<Plan>(
  kept: Map<string, Kept<Plan>>,
  ids: string[],
  touched: ReadonlySet<string> | undefined,
  describe: (id: string) => { rows: unknown[]; make(): Omit<Kept<Plan>, 'rows'> },
): { plans: Plan[]; waits: string[] } {
  // Plans of removed ids are dropped, so an id that returns, as after an undo, is made afresh.
  // Deleting from a map while going through its keys is allowed.
  for (const id of kept.keys()) if (!ids.includes(id)) kept.delete(id);
  const waits: string[] = [];
  const plans = ids.map((id) => {
    let known = kept.get(id);
    // The short way skips even the gathering of rows. A waiting plan can't take it, because its
    // material may have come without any edit.
    if (known && !known.waits && touched && !touched.has(id)) return known.plan;
    const { rows, make } = describe(id);
    if (!known || known.waits || !sameRows(known.rows, rows)) {
      known = { rows, ...make() };
      kept.set(id, known);
    }
    if (known.waits) waits.push(id);
    return known.plan;
  });
  return { plans, waits };
}
