import type { Material } from '../../material/index.ts';
import { isOn, type Patch, type Region } from '../../samplers/index.ts';
import { gainOf } from '../../signal/index.ts';
import { controllerOf } from '../instruments/index.ts';
import { Controls, type Struck } from './controls.ts';
import { chance, History } from './history.ts';
import type { Pages } from './pages.ts';
import { Voice } from './voice.ts';

/** More than any hand or score asks of one instrument, with its long releases and several samples for each note. */
const MOST_VOICES = 256;
/** Layers, microphones and resonances of one note. */
const MOST_LAYERS = 64;
const PEDAL = 64;
const PEDAL_DOWN = 0.5;
/** Whatever sounds when the playhead leaves its place is gone after so long. */
const LEAVE_SECONDS = 0.4;
const AFTERTOUCH = 129;
const WHEEL = 8192;

/** A note whose key is down, and when it went down. */
interface Pressed {
  note: Struck;
  frame: number;
}

const isRelease = (region: Region) => region.trigger === 'release' || region.trigger === 'releaseKey';

/** Plays an instrument made of samples. */
export class Sampler {
  private readonly sampleRate: number;
  private readonly pages: Pages;
  private readonly history = new History();
  private pressed: Pressed[] = [];
  /** Their keys are up, but a pedal holds them: other samples may follow when it is lifted. */
  private pedalled: Pressed[] = [];
  private voices: Voice[] = [];
  private patch: Patch = { regions: [], controllers: {} };
  private materials: Record<string, Material> = {};
  private controls = new Controls(this.patch);
  private byKey: Region[][] = [];
  private switches = new Set<number>();
  private frame = 0;

  constructor(sampleRate: number, pages: Pages) {
    this.sampleRate = sampleRate;
    this.pages = pages;
  }

  /** What sounds goes on. `materials` are by the paths of the regions; more may come later. */
  play(patch: Patch, materials: Record<string, Material>): void {
    this.materials = materials;
    if (patch === this.patch) return;
    this.patch = patch;
    this.controls = new Controls(patch);
    this.switches = new Set(patch.regions.flatMap((region) => region.switch?.key ?? []));
    this.byKey = Array.from({ length: 128 }, () => []);
    for (const region of patch.regions) {
      const last = Math.min(region.highKey, 127);
      for (let key = Math.max(region.lowKey, 0); key <= last; key++) this.byKey[key].push(region);
    }
  }

  /** Every sound rings to its end, however short its note is. */
  get drums(): boolean {
    const { regions } = this.patch;
    return regions.length > 0 && regions.every(({ oneShot }) => oneShot);
  }

  /** The notes before the playhead, as if they had been played. */
  remember(keys: Iterable<number>): void {
    this.history.forget();
    for (const key of keys) this.history.add(key);
  }

  private matches(region: Region, note: Struck): boolean {
    const { lowVelocity = 0, highVelocity = 127, chance: range, turn, switch: keys, trigger } = region;
    const velocity = Math.round(note.velocity * 127);
    if (velocity < lowVelocity || velocity > highVelocity) return false;
    if (range && !(note.random >= range[0] && (note.random < range[1] || range[1] >= 1))) return false;
    if (turn && this.history.countIn(region.lowKey, region.highKey) % turn.length !== turn.position - 1) return false;
    if (keys && (this.history.lastOf(this.switches) ?? keys.standard) !== keys.key) return false;
    if (trigger === 'first' && this.pressed.length > 0) return false;
    if (trigger === 'legato' && this.pressed.length === 0) return false;
    return isOn(region.controllers, (cc) => this.controls.at(cc, note));
  }

  noteOn(key: number, velocity: number): void {
    const { history } = this;
    const note = { key, velocity: velocity / 127, random: chance(history.count, 0), number: history.count };
    const regions = this.byKey[key]?.filter((region) => !isRelease(region)) ?? [];
    this.start(regions, note);
    history.add(key);
    this.pressed.push({ note, frame: this.frame });
  }

  private start(candidates: readonly Region[], note: Struck, seconds = 0): void {
    const { controls, pages, sampleRate, materials } = this;
    const regions = candidates.filter((region) => this.matches(region, note)).slice(0, MOST_LAYERS);
    for (const region of regions) this.makeRoomFor(region, note);
    for (const region of regions) {
      const material = materials[region.path];
      if (!material) continue;
      const gain = gainOf(-seconds * (region.releaseDecay ?? 0));
      this.voices.push(new Voice(region, material, note, { controls, pages, sampleRate, gain }));
    }
    if (this.voices.length <= MOST_VOICES) return;
    this.voices.sort((a, b) => Number(b.note === note) - Number(a.note === note) || b.loudness - a.loudness);
    for (const voice of this.voices.slice(MOST_VOICES)) voice.fade(0);
  }

  /** Ends what a group has no room for beside the new note. */
  private makeRoomFor(region: Region, note: Struck): void {
    const { group = 0, polyphony, keyPolyphony } = region;
    const others = this.voices.filter((voice) => voice.note !== note);
    for (const voice of others) if (voice.region.offBy === group) voice.choke();
    const own = others.filter(
      (voice) => (voice.region.group ?? 0) === group && isRelease(voice.region) === isRelease(region),
    );
    // Regions without a group share one, but each limit only concerns those that have it.
    const limited = own.filter((voice) => voice.region.polyphony === polyphony);
    if (polyphony !== undefined) this.keepLast(limited, polyphony - 1);
    const onKey = own.filter((voice) => voice.note.key === note.key && voice.region.keyPolyphony === keyPolyphony);
    if (keyPolyphony !== undefined) this.keepLast(onKey, keyPolyphony - 1);
  }

  private keepLast(voices: Voice[], count: number): void {
    const notes = [...new Set(voices.map((voice) => voice.note))].sort((a, b) => b.number - a.number);
    const ending = new Set(notes.slice(Math.max(0, count)));
    for (const voice of voices) if (ending.has(voice.note)) voice.choke();
  }

  private isPedalDown({ pedal = PEDAL }: Region): boolean {
    return this.controls.at(pedal) >= PEDAL_DOWN;
  }

  noteOff(key: number): void {
    const index = this.pressed.findIndex(({ note }) => note.key === key);
    if (index < 0) return;
    const [pressed] = this.pressed.splice(index, 1);
    for (const voice of this.voices) {
      if (voice.note !== pressed.note) continue;
      if (this.isPedalDown(voice.region)) voice.isHeld = true;
      else voice.release();
    }
    this.follow(pressed, 'releaseKey');
    if (this.controls.at(PEDAL) >= PEDAL_DOWN) this.pedalled.push(pressed);
    else this.follow(pressed, 'release');
  }

  /** Sounds of the key that goes up. */
  private follow({ note, frame }: Pressed, trigger: Region['trigger']): void {
    const regions = this.byKey[note.key]?.filter((region) => region.trigger === trigger) ?? [];
    if (regions.length > 0) this.start(regions, { ...note }, (this.frame - frame) / this.sampleRate);
  }

  private liftPedal(): void {
    for (const voice of this.voices) {
      if (!voice.isHeld || this.isPedalDown(voice.region)) continue;
      voice.isHeld = false;
      voice.release();
    }
    if (this.controls.at(PEDAL) >= PEDAL_DOWN) return;
    const { pedalled } = this;
    this.pedalled = [];
    for (const pressed of pedalled) this.follow(pressed, 'release');
  }

  /** What doesn't belong to one of these keys fades. */
  leave(held: ReadonlySet<number>): void {
    for (const voice of this.voices) if (!held.has(voice.note.key)) voice.fade(LEAVE_SECONDS);
    this.pressed = this.pressed.filter(({ note }) => held.has(note.key));
    this.pedalled = [];
  }

  /** Without a value the controller goes back to where the instrument has it. */
  control(name: string, value: number | undefined): void {
    const { controls } = this;
    const before = controls.version;
    if (name === 'pitch_bend') controls.bend = (value ?? 0) / WHEEL;
    else {
      const cc = name === 'aftertouch' ? AFTERTOUCH : controllerOf(name)?.number;
      if (cc !== undefined) controls.set(cc, value === undefined ? undefined : Math.min(Math.max(value / 127, 0), 1));
    }
    if (controls.version !== before) this.liftPedal();
  }

  /** Adds to the buffers; false when there was nothing to add. */
  render(left: Float32Array, right: Float32Array, at: number, count: number): boolean {
    this.frame += count;
    if (this.voices.length === 0) return false;
    for (const voice of this.voices) voice.render(left, right, at, count);
    if (this.voices.some(({ ended }) => ended)) this.voices = this.voices.filter(({ ended }) => !ended);
    return true;
  }
}
