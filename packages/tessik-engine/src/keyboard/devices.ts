import type { Input } from '@julusian/midi';

/** Where the notes of keyboards go. */
export interface Player {
  press(key: string, pitch: number, velocity: number): unknown;
  release(key: string): void;
  releaseAll(prefix: string): void;
}

/** How often keyboards that came or went are looked for. */
const LOOK_MS = 2000;
/** Ports of the system that only lead back to itself. */
const LOOPS = /midi through|^rtmidi/i;

/** The MIDI keyboards at this computer. They play the song that asked last. */
export class Keyboards {
  private readonly open = new Map<string, Input>();
  private player: Player | undefined;
  private timer: NodeJS.Timeout | undefined;

  /** Throws when the system has no MIDI. */
  async start(player: Player): Promise<string[]> {
    if (this.player !== player) this.player?.releaseAll('midi/');
    this.player = player;
    const { Input } = await import('@julusian/midi');
    this.look(Input);
    this.timer ??= setInterval(() => this.look(Input), LOOK_MS).unref();
    return [...this.open.keys()];
  }

  private look(Port: typeof Input): void {
    const names = Port.getPortNames();
    for (const [name, input] of this.open) {
      if (names.includes(name)) continue;
      this.open.delete(name);
      this.player?.releaseAll(`midi/${name}/`);
      input.destroy();
    }
    for (const [port, name] of names.entries()) {
      if (this.open.has(name) || LOOPS.test(name)) continue;
      const input = new Port();
      const keyOf = (pitch: number, channel: number) => `midi/${name}/${channel}/${pitch}`;
      input.on('noteon', (pitch, velocity, { channel }) => {
        if (velocity > 0) this.player?.press(keyOf(pitch, channel), pitch, velocity);
        else this.player?.release(keyOf(pitch, channel));
      });
      input.on('noteoff', (pitch, _, { channel }) => this.player?.release(keyOf(pitch, channel)));
      // All sound off, and all notes off.
      input.on('cc', (number) => {
        if (number === 120 || number === 123) this.player?.releaseAll(`midi/${name}/`);
      });
      input.openPort(port);
      this.open.set(name, input);
    }
  }

  /** A song that is closed gets nothing any more. */
  leave(player: Player): void {
    if (this.player === player) this.player = undefined;
  }

  close(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    for (const input of this.open.values()) input.destroy();
    this.open.clear();
  }
}
