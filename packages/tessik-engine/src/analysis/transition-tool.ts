/*
 * Places transition sounds before bar lines and, on request, a reversed echo before the first word
 * of a voice. The wishes are gathered from the arguments, their styles checked, and bars that
 * already have a transition sorted out. For each that is left a sound is made, or found in the
 * project's audio folder, and two commands are queued: one for the clip, one for the transition
 * that refers to it. The commands go to the song in a single transaction at the end, so a failure
 * on the way leaves the song as it was, though files may already be saved.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  barAt,
  barStartTick,
  barTicks,
  type Command,
  DEFAULT_TRANSITIONS,
  PROJECT_ROW,
  REFUSALS,
  type SectionType,
  secondsAt,
  type Texts,
  TRANSITION_STYLES,
  type TransitionStyle,
  tempoSegments,
  tickAtSeconds,
} from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, refusal, type Song, type ToolCall, toolOf } from '../engine/index.ts';
import { isBreath, vocalScore } from '../singer/index.ts';
import { sungClips } from '../sound/index.ts';
import { type Pieces, type Place, TAIL_SECONDS } from './jobs/index.ts';
import { soundAt } from './places.ts';
import { clipAt, clipTime, onsetsOf } from './sampler-tools.ts';
import { work } from './work.ts';

const { Optional: optional } = Type;
const FOLDER = 'audio';
const FX = 'fx';

/** As the clips are called. */
const NAMES: Record<TransitionStyle, Texts> = {
  riser: { zh: '上升', en: 'Riser' },
  reverse: { zh: '倒放', en: 'Reverse' },
  impact: { zh: '重击', en: 'Impact' },
  sweep: { zh: '扫频', en: 'Sweep' },
  drop: { zh: '下坠', en: 'Drop' },
};

/**
 * Styles are joined by +, and repeats count once: 'riser + impact+riser' gives riser and impact. A
 * text with no name in it is refused like an unknown name.
 */
function stylesIn(style: string): TransitionStyle[] {
  const names = [...new Set(style.split('+').map((one) => one.trim()))].filter(Boolean);
  const unknown = names.find((name) => !TRANSITION_STYLES.includes(name as TransitionStyle));
  if (unknown === undefined && names.length > 0) return names as TransitionStyle[];
  throw refusal(
    REFUSALS.badRequest,
    `没有这种过渡：${unknown ?? style}；有：${TRANSITION_STYLES.join('、')}`,
    `There is no such transition: ${unknown ?? style}. There are: ${TRANSITION_STYLES.join(', ')}`,
  );
}

interface Wanted {
  atBar: number;
  type: string;
  style: string;
}

const VOCAL = 'reverse_vocal';

/** Equal sounds share one file in the project's folder. */
async function kept(context: Context, song: Song, name: string, make: () => Promise<Uint8Array>): Promise<string> {
  // A file that exists is taken as it is, without a look inside. The name must therefore tell
  // everything that shapes the sound.
  const file = join(song.folder, FOLDER, `${name}.wav`);
  if (!existsSync(file)) {
    const wav = await make();
    // Not with its parents: a project's folder that is gone stays gone.
    await mkdir(join(song.folder, FOLDER)).catch((error: NodeJS.ErrnoException) => {
      // The folder being there already is the usual case; other failures go on to the caller.
      if (error.code !== 'EEXIST') throw error;
    });
    await context.ports.save(file, wav);
  }
  // Relative to the project's folder and with a forward slash on every platform, as the clip
  // stores it.
  return `${FOLDER}/${name}.wav`;
}

/** How long the echo listens to a word. */
const WORD_SECONDS = 0.35;

/**
 * Joins the two sources of a voice: a stretch of a recorded file, or pieces of sung material laid
 * out from the word's beginning.
 */
interface Word {
  /** When it begins in the song. */
  tick: number;
  sound: Place | Pieces;
}

/** The first word that the engine sings on a track. */
async function firstSungWord(context: Context, song: Song, trackId: string, { signal }: ToolCall) {
  // A breath is a note in the score too, but gives the echo no word to work on.
  const word = vocalScore(song, trackId).notes.find((note) => !isBreath(note));
  const { sampleRate } = song.tables.project[PROJECT_ROW].metadata;
  const clips = word ? await sungClips(context, song, trackId, signal) : [];
  if (!word || clips.length === 0) return undefined;
  const from = Math.round(word.from * sampleRate);
  const to = from + Math.round(WORD_SECONDS * sampleRate);
  // Cuts each sung clip to the word's window and counts its start from there. At 48 kHz a word at
  // 48000 ends at 64800; a clip from 40000 with 20000 samples gives a piece with start 0, offset
  // moved on by 8000, and length 12000. Clips outside the window give nothing.
  const pieces = clips.flatMap(({ material, start, offset, length }) => {
    const first = Math.max(start, from);
    const rest = Math.min(start + length, to) - first;
    return rest > 0 ? { material, start: first - from, offset: offset + first - start, length: rest } : [];
  });
  return { tick: word.start, sound: { pieces, sampleRate } };
}

/** The first word of a voice, sung by the engine or recorded. */
async function firstWord(context: Context, song: Song, trackId: string, call: ToolCall): Promise<Word | undefined> {
  if (song.tables.tracks[trackId]?.kind === 'vocal') return firstSungWord(context, song, trackId, call);
  const [first] = song.rowsOf('audioClips', trackId).sort((a, b) => a.startTick - b.startTick);
  if (!first) return undefined;
  const place = clipAt(song, first.id);
  const onsets = await onsetsOf(context, song, first.source.path, call);
  // Only onsets in the part of the file that the clip plays count, and very quiet ones are passed
  // over. Without a fitting onset the clip's own beginning stands for the word.
  const word = onsets.find(({ second, peak }) => second >= place.start && second < place.end && peak > 0.02);
  const from = word?.second ?? place.start;
  // The onset is a second in the file, so it has to be turned into a tick of the song. The sound
  // itself keeps the file's seconds.
  return {
    tick: Math.round(clipTime(song, place).tickOf(from)),
    sound: { path: soundAt(context, song, first.source.path), from, to: from + WORD_SECONDS },
  };
}

export const transitionTool = (context: Context) =>
  toolOf({
    name: 'tessik_place_transitions',
    category: 'edit',
    description: {
      zh: `在小节线上放过渡音效：atBar 放一处，atSections 放在段落开头（onlyInto 只进这些类型，styleByType 各类型的样子）。style：${TRANSITION_STYLES.join('、')}，用 + 叠加；不给就按段落类型。reverseVocalReverb 加 vocalTrackId：从人声的第一个字倒着起混响（录音或引擎唱的都行）。`,
      en: `Lays transition sounds over bar lines: atBar places one, atSections one at the start of each section (onlyInto: only these types; styleByType: a style for each). style: ${TRANSITION_STYLES.join(', ')}, joined by +; without it the type of the section decides. reverseVocalReverb with vocalTrackId lets the first sung word swell in from its own echo, recorded or sung by the engine.`,
    },
    fields: {
      atBar: optional(Type.Integer({ minimum: 1 })),
      atSections: optional(
        Type.Object({
          onlyInto: optional(Type.Array(Type.String())),
          styleByType: optional(Type.Record(Type.String(), Type.String())),
        }),
      ),
      style: optional(Type.String()),
      lengthBars: optional(Type.Number({ minimum: 0.25, maximum: 16 })),
      gainDb: optional(Type.Number({ minimum: -60, maximum: 12 })),
      fxTrackId: optional(Type.String()),
      reverseVocalReverb: optional(Type.Boolean()),
      vocalTrackId: optional(Type.String()),
    },
    async run(song, args, call) {
      const { atBar, atSections, style, lengthBars = 1, gainDb = -6 } = args;
      const { tables } = song;
      const wanted: Wanted[] = [];
      if (atBar !== undefined) wanted.push({ atBar, type: 'bar', style: style ?? 'riser' });
      if (atSections) {
        const { onlyInto, styleByType = {} } = atSections;
        const sections = Object.values(tables.sections).sort((a, b) => a.startBar - b.startBar);
        // A section at bar 1 has nothing before it for a transition to lead out of.
        for (const { type, startBar } of sections)
          if (startBar > 1 && (!onlyInto?.length || onlyInto.includes(type)))
            wanted.push({
              atBar: startBar,
              type,
              style: styleByType[type] ?? style ?? DEFAULT_TRANSITIONS[type as SectionType],
            });
      }
      // Checked before any sound is made, so one bad name refuses the whole call and leaves no
      // files behind.
      for (const one of wanted) stylesIn(one.style);

      const taken = new Set(Object.values(tables.fxTransitions).map((one) => one.atBar));
      const seen = new Set<number>();
      const skipped: (Omit<Wanted, 'style'> & { reason: string; error?: string })[] = [];
      // The bar from atBar comes first in the list, so it wins over a section that starts at the
      // same bar; the section is then skipped as same_bar. A bar that had a transition before this
      // call is skipped as exists.
      const free = wanted.filter(({ atBar: bar, type }) => {
        const reason = taken.has(bar) ? 'exists' : seen.has(bar) ? 'same_bar' : undefined;
        seen.add(bar);
        if (reason) skipped.push({ atBar: bar, type, reason });
        return !reason;
      });

      const { metadata, timelineMap, trackOrder } = tables.project[PROJECT_ROW];
      const { ppq, sampleRate } = metadata;
      const segments = tempoSegments(timelineMap, song.bars);
      // Without a given track, the first audio track with the effects role is used again. Failing
      // that, an id is made up here, and the track is added only if something is placed.
      const fxTrack =
        args.fxTrackId ?? trackOrder.find((id) => tables.tracks[id]?.role === FX && tables.tracks[id].kind === 'audio');
      const trackId = fxTrack ?? `t${randomUUID().slice(0, 8)}`;
      const commands: Command[] = [];
      const placed: Wanted[] = [];
      // Ticks place the clip and samples give its length. The gain belongs to the clip and not to
      // the file, so one file can serve at several levels.
      const put = (path: string, begin: number, seconds: number, one: Wanted) => {
        const id = `a${randomUUID().slice(0, 8)}`;
        const startTick = Math.round(tickAtSeconds(segments, begin, ppq));
        const lengthSamples = Math.round(seconds * sampleRate);
        commands.push(
          { cmd: 'addAudioClip', id, trackId, startTick, path, sampleRate, lengthSamples, gainDb },
          { cmd: 'addTransition', transition: { ...one, audioClipId: id } },
        );
        placed.push(one);
      };
      /** Seconds of the song before a tick, as long as the transition should be. */
      const leadTo = (tick: number) => {
        // The length is counted in bars of the size that the bar before the target has, then
        // turned to seconds through the tempo map, so tempo changes on the way count. It is cut
        // off at the song's start: a wish for four bars before bar 3 gets only two.
        const length = lengthBars * barTicks(song.bars, Math.max(1, barAt(song.bars, tick).bar - 1));
        return secondsAt(segments, tick, ppq) - secondsAt(segments, Math.max(0, tick - length), ppq);
      };
      for (const [index, one] of free.entries()) {
        call.progress(index / free.length);
        const tick = barStartTick(song.bars, one.atBar);
        const lead = leadTo(tick);
        const styles = stylesIn(one.style);
        const rate = sampleRate === 48_000 ? '' : ` ${sampleRate}`;
        const label = styles.map((one) => NAMES[one][context.lang()]).join(' + ');
        // Style, length and rate decide the sound, so they make the name: two bars at 120 bpm in
        // 4/4 give 'Riser 4000 ms'. The rate is added only when it is not 48000.
        const name = `${label} ${Math.round(lead * 1000)} ms${rate}`;
        const path = await kept(context, song, name, () => work('transition', { styles, lead, sampleRate }, call));
        // The clip begins early by the lead, so that the lead ends on the bar line and the tail
        // rings on after it.
        put(path, secondsAt(segments, tick, ppq) - lead, lead + TAIL_SECONDS, one);
      }
      if (args.reverseVocalReverb && args.vocalTrackId) {
        const word = await firstWord(context, song, args.vocalTrackId, call);
        const atBar = word ? barAt(song.bars, word.tick).bar : 1;
        const lead = word ? leadTo(word.tick) : 0;
        // One reversed echo is enough for a song, whichever track or bar the earlier one was made
        // for.
        const known = Object.values(tables.fxTransitions).some(({ type }) => type === VOCAL);
        // The first reason that fits is given. Less than a tenth of a second before the word
        // leaves no room for a swell.
        const reason = !word ? 'no_vocal_sound' : known ? 'exists' : lead < 0.1 ? 'no_room' : undefined;
        if (reason || !word) skipped.push({ atBar, type: VOCAL, reason: reason ?? 'no_vocal_sound' });
        else {
          // This sound depends on the voice, which the name does not tell, so a random part keeps
          // it from taking another echo's file.
          const name = `reverse ${randomUUID().slice(0, 8)}`;
          const job = { sound: word.sound, lead, sampleRate };
          const path = await kept(context, song, name, () => work('reverseEcho', job, call));
          // No tail here: the echo ends exactly where the word begins.
          put(path, secondsAt(segments, word.tick, ppq) - lead, lead, { atBar, type: VOCAL, style: 'reverse' });
        }
      }
      // Returns before the transaction, so a call that places nothing adds no empty track.
      if (commands.length === 0) return { ok: true, placed, skipped };
      const name = context.lang() === 'zh' ? '音效' : 'Effects';
      const track: Command[] = fxTrack
        ? []
        : [{ cmd: 'addTrack', track: { id: trackId, kind: 'audio', name, role: FX } }];
      // The track goes first, because the clips after it refer to its id.
      song.transact([...track, ...commands], { actor: call.actor, label: call.label });
      return { ok: true, placed, skipped, fxTrackId: trackId };
    },
  });
