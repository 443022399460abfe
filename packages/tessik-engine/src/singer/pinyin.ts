import { soundTable } from './sounds.ts';
import type { Consonant, Syllable, Vowel } from './syllable.ts';

const INITIALS = soundTable<Consonant>(
  'b b; p p; m m; f f; d d; t t; n n; l l; g g; k k; h h; j j; q q; x x; zh zh; ch ch; sh sh; r r; z dz; c ts; s s; y y; w w',
);

/** A glide stands before the vowel that is held. */
const FINALS = soundTable<Vowel | 'n' | 'ng'>(`a a; o u ɔ; e ə; i i; u u; v ü; er er; ê E
  ai a i; ei E i; ao a o; ou o u; an a n; en ə n; ang a ng; eng ə ng; ong ʊ ng
  ia i a; ie i E; iao i a o; iu i o u; ian i E n; in i n; iang i a ng; ing i ng; iong i ʊ ng
  ua u a; uo u ɔ; uai u a i; ui u E i; uan u a n; un u ə n; uang u a ng; ve ü E; van ü E n; vn ü n`);

/** What follows a written y or w, where that is not the final itself. */
const AFTER_Y: Record<string, string> = { an: 'ian', e: 'ie', u: 'v', ue: 've', uan: 'van', un: 'vn' };
const AFTER_W: Record<string, string> = { o: 'uo' };

const HUMMED = soundTable<Consonant>('m m; hm m; n n; ng ng; hng ng');

function finalOf(initial: string, written: string): string {
  if (initial === 'y') return AFTER_Y[written] ?? written;
  if (initial === 'w') return AFTER_W[written] ?? written;
  return /^[jqx]$/.test(initial) ? written.replace(/^u/, 'v') : written;
}

/** A syllable in pinyin, whatever its tone; ü may be written v, u: or yu. */
export function readPinyin(text: string): Syllable | undefined {
  const pinyin = text
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300\u0301\u0304\u030c]/g, '')
    .replace(/u:|u\u0308/g, 'v')
    .replace(/^([nl])yu/, '$1v')
    .replace(/^([nl])ue$/, '$1ve')
    .replace(/^([jqxy])v/, '$1u')
    .replace(/[1-5]$/, '');
  // Those are written with y or w: i alone is English.
  if (/^[iuv]/.test(pinyin)) return undefined;
  const hummed = HUMMED.get(pinyin);
  if (hummed) return { onset: [], vowels: [], main: 0, coda: hummed, pinyin };
  const [, initial, written] = /^(zh|ch|sh|[bpmfdtnlgkhjqxrzcsyw]?)(.+)$/.exec(pinyin) ?? ['', '', ''];
  const sounds = pinyin === 'o' ? ['ɔ' as const] : FINALS.get(finalOf(initial, written));
  if (!sounds) return;

  const coda = sounds.filter((sound) => sound === 'n' || sound === 'ng');
  let vowels = sounds.filter((sound) => sound !== 'n' && sound !== 'ng');
  if (/^([zcs]h?|r)i$/.test(pinyin)) vowels = ['ɨ'];
  // Written y and w are the glide itself, or only mark that the syllable begins with i, u or ü.
  const isGlide = initial === 'y' || initial === 'w';
  if (isGlide && vowels.length > 1 && /[iu]/.test(vowels[0])) vowels = vowels.slice(1);
  const startsClosed = /[iuü]/.test(vowels[0]);
  return {
    onset: isGlide && startsClosed ? [] : (INITIALS.get(initial) ?? []),
    vowels,
    main: startsClosed && vowels.length > 1 ? 1 : 0,
    coda,
    pinyin,
  };
}
