import type { Position } from './messages.ts';

type Stretch = Omit<Position, 'tMs'> & { frame: number };

const sampleAt = ({ playing, counting, frame, sample }: Stretch, later: number) =>
  sample + (playing && !counting ? Math.max(0, later - frame) : 0);

/** What was sent to the device, so that the playhead can show what is heard and not what is being made. */
export class Timeline {
  private stretches: Stretch[] = [];

  /** A new stretch begins wherever the sound does not simply go on. */
  add(stretch: Stretch): void {
    const last = this.stretches.at(-1);
    const goesOn =
      last &&
      last.playing === stretch.playing &&
      last.counting === stretch.counting &&
      last.jump === stretch.jump &&
      last.command === stretch.command &&
      last.version === stretch.version &&
      last.loop === stretch.loop &&
      // What the computer was too late to send was not played.
      sampleAt(last, stretch.frame) === stretch.sample;
    if (!goesOn) this.stretches.push(stretch);
  }

  at(frame: number): { stretch: Stretch; sample: number } | undefined {
    while (this.stretches.length > 1 && this.stretches[1].frame <= frame) this.stretches.shift();
    const [stretch] = this.stretches;
    if (!stretch) return undefined;
    return { stretch, sample: Math.round(sampleAt(stretch, frame)) };
  }
}
