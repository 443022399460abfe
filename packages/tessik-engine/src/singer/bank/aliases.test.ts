/*
 * Sends short phrases through `readPhrase` and `Aliases.find` and compares the names of the
 * recordings chosen. Notes are looked up in order, because the syllable found for one decides
 * which chained name fits the next. No sound is opened: names and affixes are enough.
 */
import { expect, it } from 'vitest';
import { readPhrase } from '../readings.ts';
import type { Syllable } from '../syllable.ts';
import { Aliases } from './aliases.ts';

const voiceWith = (names: string, affixes = new Map()) => {
  const entries = names.split(',').map((alias) => {
    const times = { offset: 0, fixed: 0, cutoff: 0, preutterance: 0, overlap: 0 };
    return [alias, { alias, file: `${alias}.wav`, ...times }] as const;
  });
  return new Aliases({ entries: new Map(entries), affixes });
};

/**
 * The pitch asked for below is 72, so か becomes か↑, while ら, which has no ら↑, falls back to its
 * plain name.
 */
const HIGH = new Map([[72, { prefix: '', suffix: '↑' }]]);

it.each([
  { voice: 'a,ka,shi,ra,na,yu', lang: 'ja', text: 'か し ら', sung: 'ka shi ra' },
  { voice: 'ア,カ,ラ', lang: 'ja', text: 'か ら あ', sung: 'カ ラ ア' },
  { voice: '- か,a か,i か,か,- ら,a ら', lang: 'ja', text: 'か か ら', sung: '- か,a か,a ら'.replaceAll(',', ' ') },
  { voice: 'a,ka,si,tu,ra,na,yu,n', lang: 'ja', text: 'し つ を', sung: 'si tu a' },
  { voice: 'ka_C4,ra_C4', lang: 'ja', text: 'か ら', sung: 'ka_C4 ra_C4' },
  { voice: 'a,ka,shi,ra,na,yu,ni', lang: 'en', text: 'love you night', sung: 'ra yu na' },
  { voice: 'a,ka,shi,ra,ma,yu,ni', lang: 'zh', text: '妈 你 西', sung: 'ma ni shi' },
  { voice: 'wo,de,xin,lv,ma,ni,zhong,shuang,la', lang: 'zh', text: '我 的 心 绿', sung: 'wo de xin lv' },
  { voice: 'か,ら,か↑', lang: 'ja', text: 'か ら か', sung: 'か↑ ら か↑', affixes: HIGH },
  { voice: 'か,breath out', lang: 'ja', text: 'か か', sung: 'か breath out', phonemes: [[], ['breath', 'out']] },
])('sings $text with $sung', async ({ voice, lang, text, sung, affixes, phonemes }) => {
  const aliases = voiceWith(voice, affixes);
  const notes = text.split(' ').map((word, on) => {
    const note = { on, off: on + 1, text: word, lang, velocity: 96, mode: 'normal' as const };
    return { ...note, phonemes: phonemes?.[on] ?? [] };
  });
  let before: Syllable | undefined;
  const found = (await readPhrase(notes)).map((reading) => {
    // A reading that isn't sung leaves `before` undefined, so the next syllable is looked up as
    // after silence.
    const choice = reading.kind === 'sung' ? aliases.find(reading.syllable, before, 72) : undefined;
    // What the recording has, not what was asked for: after a nearest match the chain must follow
    // the sound really heard.
    before = choice?.syllable;
    return choice?.entry.alias;
  });
  // A syllable without a recording joins as an empty string, and the extra space makes the
  // comparison fail.
  expect(found.join(' ')).toBe(sung);
});
