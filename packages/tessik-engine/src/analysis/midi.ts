/*
 * Turns notes timed in quarter notes into the bytes of a MIDI file with several tracks. Each note
 * becomes an on and an off event at absolute ticks; these are sorted, then written as the gaps
 * between them that the format wants. A track with only the tempo goes first.
 */
import { type MidiEvent, writeMidi } from 'midi-file';

export interface MidiTrack {
  name: string;
  program?: number;
  drums?: boolean;
  /** Times in quarter notes. */
  notes: { start: number; length: number; midiPitch: number; velocity: number }[];
}

const PPQ = 960;

/** Notes that were heard, as a MIDI file. */
export function midiOf(bpm: number, tracks: readonly MidiTrack[]): Uint8Array {
  const end = { deltaTime: 0, meta: true, type: 'endOfTrack' } as const;
  const written = tracks.map(({ name, program = 0, drums, notes }, index): MidiEvent[] => {
    // Channels count from zero, and 9 is the one for drums. Other tracks share 0 to 8, so the
    // track at index 9 is on channel 0 again.
    const channel = drums ? 9 : index % 9;
    const events = notes.flatMap(({ start, length, midiPitch: noteNumber, velocity }) => {
      const on = Math.max(0, Math.round(start * PPQ));
      // At least one tick long: start 1 and length 0 give 960 and 961.
      const off = Math.max(on + 1, Math.round((start + length) * PPQ));
      return [
        { tick: on, order: 1, event: { type: 'noteOn' as const, channel, noteNumber, velocity } },
        { tick: off, order: 0, event: { type: 'noteOff' as const, channel, noteNumber, velocity: 0 } },
      ];
    });
    let last = 0;
    // At the same tick an end goes before a start, or a repeated note would be silenced at once.
    const placed = events
      .sort((a, b) => a.tick - b.tick || a.order - b.order)
      .map(({ tick, event }): MidiEvent => {
        const deltaTime = tick - last;
        last = tick;
        return { deltaTime, ...event };
      });
    // Text in MIDI files is bytes.
    const text = Buffer.from(name, 'utf8').toString('latin1');
    return [
      { deltaTime: 0, meta: true, type: 'trackName', text },
      { deltaTime: 0, type: 'programChange', channel, programNumber: program },
      ...placed,
      end,
    ];
  });
  const tempo: MidiEvent = { deltaTime: 0, meta: true, type: 'setTempo', microsecondsPerBeat: Math.round(6e7 / bpm) };
  const header = { format: 1 as const, numTracks: written.length + 1, ticksPerBeat: PPQ };
  return Uint8Array.from(writeMidi({ header, tracks: [[tempo, end], ...written] }));
}
