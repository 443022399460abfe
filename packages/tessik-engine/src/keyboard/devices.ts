import type { Input } from '@julusian/midi';

/** Where the notes of keyboards go. */
export interface Player {
  press(key: string, pitch: number, velocity: number): Promise<void>;
  release(key: string): void;
  releaseAll(prefix: string): void;
}

/** How often keyboards that came or went are looked for. */
const LOOK_MS = 2000;
/** Ports of the system that only lead back to itself. */
const LOOPS = /midi through|^rtmidi/i;

export interface Connected {
  inputs: string[];
  /** Another program has these: some systems lend a keyboard to one at a time. */
  taken: string[];
}

/** The MIDI keyboards at this computer. They play the song that asked last. */
export class Keyboards {
  private readonly open = new Map<string, Input>();
  private readonly taken = new Set<string>();
  private readonly onChange: (connected: Connected) => void;
  private player: Player | undefined;
  private timer: NodeJS.Timeout | undefined;

  /** Hears of keyboards that come, go or become free after `start`. */
  constructor(onChange: (connected: Connected) => void) {
    this.onChange = onChange;
  }

  private get connected(): Connected {
    return { inputs: [...this.open.keys()], taken: [...this.taken] };
  }

  /** Throws when the system has no MIDI. */
  async start(player: Player): Promise<Connected> {
    if (this.player !== player) this.player?.releaseAll('midi/');
    this.player = player;
    const { Input } = await import('@julusian/midi');
    this.look(Input);
    this.timer ??= setInterval(() => this.lookAgain(Input), LOOK_MS).unref();
    return this.connected;
  }

  private lookAgain(Port: typeof Input): void {
    const before = JSON.stringify(this.connected);
    try {
      this.look(Port);
    } catch {
      // The system's MIDI is away, and may come back.
    }
    if (JSON.stringify(this.connected) !== before) this.onChange(this.connected);
  }

  private look(Port: typeof Input): void {
    const names = Port.getPortNames();
    for (const name of this.taken) if (!names.includes(name)) this.taken.delete(name);
    for (const [name, input] of this.open) {
      if (names.includes(name)) continue;
      this.open.delete(name);
      this.player?.releaseAll(`midi/${name}/`);
      input.destroy();
    }
    for (const [port, name] of names.entries()) {
      if (this.open.has(name) || LOOPS.test(name)) continue;
      const input = new Port();
      try {
        input.openPort(port);
      } catch {
        input.destroy();
        this.taken.add(name);
        continue;
      }
      this.taken.delete(name);
      this.open.set(name, input);
      this.hear(name, input);
    }
  }

  private hear(name: string, input: Input): void {
    const keyOf = (pitch: number, channel: number) => `midi/${name}/${channel}/${pitch}`;
    /** Keys that were let go of while the pedal was down. */
    const sustained = new Set<string>();
    let isPedalDown = false;
    const release = (key: string) => {
      if (isPedalDown) sustained.add(key);
      else this.player?.release(key);
    };
    const movePedal = (isDown: boolean) => {
      isPedalDown = isDown;
      if (isDown) return;
      for (const key of sustained) this.player?.release(key);
      sustained.clear();
    };
    input.on('noteon', (pitch, velocity, { channel }) => {
      const key = keyOf(pitch, channel);
      if (velocity > 0) sustained.delete(key);
      // Without a sound output it is silent; the player says so.
      if (velocity > 0) this.player?.press(key, pitch, velocity).catch(() => undefined);
      else release(key);
    });
    input.on('noteoff', (pitch, _, { channel }) => release(keyOf(pitch, channel)));
    input.on('cc', (number, value) => {
      if (number === 64) movePedal(value >= 64);
      // All sound off, and all notes off.
      if (number === 120 || number === 123) this.player?.releaseAll(`midi/${name}/`);
    });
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
    this.taken.clear();
  }
}
