import type { InstrumentSetting } from './rows.ts';

const SOUNDS: [RegExp, Pick<InstrumentSetting, 'program' | 'bank'>][] = [
  [/drum|perc|鼓/i, { program: 0, bank: 128 }],
  [/bass|贝斯/i, { program: 33 }],
  [/guitar|吉他/i, { program: 25 }],
];

/** The built-in sound for what a track is called. Without one it would play as a piano, drums too. */
export function soundOfRole(role: string): InstrumentSetting | undefined {
  const numbers = SOUNDS.find(([pattern]) => pattern.test(role))?.[1];
  return numbers && { engine: 'synth', ...numbers };
}
