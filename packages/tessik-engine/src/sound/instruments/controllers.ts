/** What a lane of an instrument track can move, with the range of its values. */
export interface Controller {
  name: { zh: string; en: string };
  min: number;
  max: number;
  default: number;
  /** Its MIDI number; pitch bend and aftertouch have messages of their own. */
  number?: number;
}

const controller = (zh: string, en: string, standard: number, number?: number): Controller => ({
  name: { zh, en },
  min: 0,
  max: 127,
  default: standard,
  ...(number !== undefined && { number }),
});

export const CONTROLLERS: Record<string, Controller> = {
  sustain: controller('延音踏板', 'Sustain pedal', 0, 64),
  pitch_bend: { name: { zh: '弯音', en: 'Pitch bend' }, min: -8192, max: 8191, default: 0 },
  mod_wheel: controller('调制轮', 'Modulation wheel', 0, 1),
  cc11: controller('表情', 'Expression', 127, 11),
  aftertouch: controller('触后', 'Aftertouch', 0),
};

/** Balance, pan and what shapes the sound stand in their middle; pedals and switches are off. */
const usualOf = (cc: number) => (cc === 7 ? 100 : cc === 8 || cc === 10 || (cc >= 70 && cc < 80) ? 64 : 0);

/** Also those that are only named by their number, such as `cc74`. */
export function controllerOf(key: string): Controller | undefined {
  const known = CONTROLLERS[key];
  if (known) return known;
  const number = Number(/^cc(\d{1,3})$/.exec(key)?.[1] ?? Number.NaN);
  // From 120 on they silence and reset the instrument.
  if (!(number < 120)) return undefined;
  return controller(`CC ${number}`, `CC ${number}`, usualOf(number), number);
}
