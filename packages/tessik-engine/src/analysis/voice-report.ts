/*
 * Sets the notes written for a sung track against the sound that was found in it. The spans of the
 * notes and the blobs go to measureVoice, whose ratios decide about the warnings; notes with no
 * blob under them become a separate render warning. Both sides must count seconds from the same
 * start, since they are compared as they are. Texts stay in both languages until the end, where
 * inLang picks one.
 */
import { measureVoice, type Texts, type VoiceReport } from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';
import { isBreath, type ScoreNote, vocalScore } from '../singer/index.ts';
import type { VoiceFacts } from './jobs/index.ts';

/** From these shares of a voice's long notes on it is worth a word. */
const MANY_FLAT = 0.5;
const MANY_OFF = 0.1;
/** Shorter words are easily missed. */
const HEARD_SECONDS = 0.15;
const MOST_BARS = 12;

interface Remark {
  code: string;
  message: Texts;
  fixHint: Texts;
}

/**
 * Each bar once, in the order of the notes, cut after twelve: notes in bars 3, 3 and 5 give [3,
 * 5].
 */
const barsOf = (notes: readonly ScoreNote[]) => [...new Set(notes.map(({ note }) => note.bar))].slice(0, MOST_BARS);

/** How the long notes of a sung track came out, and which words nobody hears. */
export function voiceReport(
  song: Song,
  trackId: string,
  { cents, stepSeconds, blobs }: VoiceFacts,
  lang: keyof Texts,
): VoiceReport {
  const notes = vocalScore(song, trackId).notes.filter((one) => !isBreath(one));
  const heard = blobs.map(({ startSeconds: t0, endSeconds: t1, centerCents: center, vibrato }) => {
    return { t0, t1, ...(center !== undefined && { center }), ...(vibrato && { vibrato }) };
  });
  // Whoever speaks, shouts or whispers holds no pitch.
  const sung = notes.filter(({ note }) => (note.vocalMode ?? 'normal') === 'normal');
  // A note without a written pitch keeps its span but goes in with null.
  const spans = sung.map(({ note, from, to }) => {
    return { id: note.id, startSec: from, endSec: to, midi: note.midiPitch ?? null };
  });
  const metrics = measureVoice({ pitch: cents, step: stepSeconds, blobs: heard }, spans);
  // Spoken and whispered notes count here too, unlike in the metrics. An overlap must be longer
  // than nothing: a note from 1.0 to 1.5 is not heard through a blob that ends at 1.0, but is
  // through one that ends at 1.01.
  const silent = notes.filter(
    ({ from, to }) => to - from >= HEARD_SECONDS && !heard.some(({ t0, t1 }) => Math.min(t1, to) > Math.max(t0, from)),
  );
  const inLang = ({ code, message, fixHint }: Remark) => ({ code, message: message[lang], fixHint: fixHint[lang] });
  const { flatRatio, offsetRatio, flatNotes, offsetNotes } = metrics;
  const warnings: Remark[] = [];
  if (flatRatio >= MANY_FLAT)
    warnings.push({
      code: 'voice.flat',
      message: { zh: `${flatNotes.length} 个长音没有颤音`, en: `Long notes without vibrato: ${flatNotes.length}` },
      fixHint: { zh: '给重要的长音加颤音', en: 'Give those that matter some' },
    });
  if (offsetRatio >= MANY_OFF)
    warnings.push({
      code: 'voice.off_pitch',
      message: {
        zh: `${offsetNotes.length} 个长音偏离谱面的音高`,
        en: `Long notes beside their written pitch: ${offsetNotes.length}`,
      },
      fixHint: { zh: '看看这些音上画的音高', en: 'Look at the pitch that is drawn on them' },
    });
  // Built even when nothing is silent, and then left out of the answer.
  const unheard: Remark = {
    code: 'voice.silent',
    message: {
      zh: `${silent.length} 个音没有唱出声，在第 ${barsOf(silent).join('、')} 小节`,
      en: `Notes that can’t be heard: ${silent.length} (bars ${barsOf(silent).join(', ')})`,
    },
    fixHint: {
      zh: '看看响度车道；也可能是声库里的录音坏了',
      en: 'Look at the loudness lane; a recording of the voice may also be broken',
    },
  };
  return {
    metrics,
    warnings: warnings.map(inLang),
    renderWarnings: silent.length > 0 ? [inLang(unheard)] : [],
  };
}
