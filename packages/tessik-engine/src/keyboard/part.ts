/*
 * Offers playing by hand as engine methods and turns what was played into notes of a track. Typed
 * keys and MIDI keys both end in the `Performance` of a song, so one capture covers the two. A
 * single `Keyboards` serves all songs: the song that last called `midi.start` receives its notes
 * and its device events. Capture reads the phrase, places it in ticks, writes it in one
 * transaction and then forgets it.
 */
import { pitchOfTypingKey, REFUSALS, sampleOfTick, tickOfSample } from '@lumivane/core/music';
import { type MakePart, refusal, type Song } from '../engine/index.ts';
import { playbackOf } from '../sound/index.ts';
import { type Connected, Keyboards } from './devices.ts';
import { type Played, performanceOf } from './performance.ts';
import { writeStep } from './step.ts';
import { type NewNote, writeNotes } from './write-notes.ts';

/**
 * Works by throwing, and lets every kind but audio pass.
 */
function instrumentTrack(song: Song, trackId: string): void {
  const track = song.tables.tracks[trackId];
  if (!track) throw refusal(REFUSALS.notFound, '这条轨已经不在了', 'This track no longer exists');
  if (track.kind === 'audio')
    throw refusal(REFUSALS.badRequest, '音频轨上放不了音符', 'An audio track holds no notes', `track:${trackId}`);
}

/** Notes played by hand: on the computer's keys, on MIDI keyboards, and written step by step. */
export const makeKeyboard: MakePart = (context) => {
  const text = (zh: string, en: string) => (context.lang() === 'zh' ? zh : en);
  /** The song that keyboards play. */
  let played: Song | undefined;

  function told({ inputs, taken }: Connected) {
    if (taken.length === 0) return { inputs };
    const names = taken.join(text('、', ', '));
    const error = text(
      `打不开 MIDI 键盘：${names}。多半是别的程序正占着，等它放开就会自动接上`,
      `Can't open ${names}: another program is probably using it. It will play here as soon as it is free`,
    );
    return { inputs, taken, error };
  }

  const keyboards = new Keyboards((connected) => {
    if (!played) return;
    const data = { kind: 'midi_input', ...told(connected) };
    context.ports.emit({ ev: 'recording', project: played.id, kind: 'devices', data });
  });

  /** Where a phrase lies: where it was played if the song ran, else from a tick on. */
  function placed(song: Song, phrase: readonly Played[], atTick: number): NewNote[] {
    const time = playbackOf(context, song).time;
    const start = sampleOfTick(time, atTick);
    // Needs at least one note; `midi.captureLast` turns an empty phrase away beforehand.
    const [{ on: first }] = phrase;
    // One reading of the clock ends all keys that are still down at the same moment.
    const now = context.clockMs();
    return phrase.map(({ pitch, velocity, on, off = now, sample }) => {
      // A note's own sample wins. Otherwise the clock's milliseconds count from the first note: at
      // 48000 samples a second, 500 ms later means 24000 samples after `start`.
      const from = sample ?? start + ((on - first) * time.sampleRate) / 1000;
      const tick = tickOfSample(time, from);
      // Converting both ends, and not the length, makes the duration follow the tempo where the
      // note lies.
      const end = tickOfSample(time, from + ((off - on) * time.sampleRate) / 1000);
      return { tick, durationTicks: end - tick, midiPitch: pitch, velocity };
    });
  }

  return {
    methods: {
      'midi.start': async ({ project }) => {
        if (process.env.KQ_MUSIC_NULL_AUDIO === '1')
          return {
            inputs: [],
            error: text('声音已关闭，MIDI 键盘也不打开', 'Sound is switched off, and MIDI keyboards with it'),
          };
        const song = context.songs.get(project);
        const performance = performanceOf(context, song);
        // Another song may have taken the keyboards by then; the comparisons here and in `leave`
        // keep its connection.
        song.onClose(() => {
          keyboards.leave(performance);
          if (played === song) played = undefined;
        });
        played = song;
        try {
          return told(await keyboards.start(performance));
        } catch (error) {
          const reason = error instanceof Error ? error.message : String(error);
          return { inputs: [], error: text(`用不了 MIDI 键盘：${reason}`, `MIDI keyboards can't be used: ${reason}`) };
        }
      },
      'midi.key': async ({ project, key, down, octave = 0, velocity = 0.8, track }) => {
        const performance = performanceOf(context, context.songs.get(project));
        // Pitch and octave stay out of the name, so letting go finds the note even after the
        // octave has changed.
        const name = `typing/${key}`;
        const pitch = pitchOfTypingKey(key, octave);
        // A velocity up to 1 is a fraction: 0.8 becomes 101.6, which `press` rounds to 102. Larger
        // values are passed on as they are.
        if (!down) performance.release(name);
        else if (pitch !== null) await performance.press(name, pitch, velocity <= 1 ? velocity * 127 : velocity, track);
        return {};
      },
      'midi.step': ({ project, args, actor }) =>
        writeStep(context.songs.get(project), args, { actor, label: text('步进输入', 'Step input') }),
      'midi.captureLast': ({ project, track, seconds, atTick, actor }) => {
        const song = context.songs.get(project);
        instrumentTrack(song, track);
        const performance = performanceOf(context, song);
        const phrase = performance.lastPhrase(seconds);
        if (phrase.length === 0) return { ok: false, error: text('最近没有弹过', 'Nothing was played lately') };
        const commands = writeNotes(song, track, placed(song, phrase, atTick), true);
        // A refusal throws here, before the phrase is forgotten, so it stays for another try.
        song.transact(commands, { actor, label: text('回溯录音', 'Capture') });
        performance.forgetPhrase();
        return { ok: true };
      },
    },
    shutdown: async () => keyboards.close(),
  };
};
