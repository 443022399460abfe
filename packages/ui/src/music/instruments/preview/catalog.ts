/*
 * Supplies the made-up packs that the preview library starts from: a hand-written set that covers
 * the states and a generated set of 300. Both go through `single`, which fills in a one-instrument
 * pack that callers then override by spreading. The pack functions build new objects on each call,
 * which matters because the preview changes packs in place as it installs, removes and marks
 * favourites.
 */
import type { LibraryInstrument, LibraryPack, PackState, SoundRestriction, Tier } from '@lumivane/core/music';

/**
 * Decimal megabytes: sizes, download speed and free space are all counted in bytes on this base.
 */
export const MB = 1_000_000;

export interface FixtureInstrument {
  entry: string;
  name: string;
  type: LibraryInstrument['type'];
  family: string;
  range?: [low: number, high: number];
  arts?: string[];
  layers?: number;
  quality?: 'draft';
  /**
   * Kept per instrument. Finishing a job or removing one works out the pack's state from these
   * flags, so the two have to agree in the starting data.
   */
  installed: boolean;
  alone?: boolean;
  gm?: number;
}

export interface FixturePack {
  id: string;
  name: string;
  kind: LibraryPack['kind'];
  tier: Tier;
  license: string;
  family: string[];
  /**
   * In bytes, whereas `single` takes megabytes.
   */
  size: number;
  state: PackState;
  insts: FixtureInstrument[];
  quality?: 'draft';
  restrictions?: SoundRestriction[];
  terms?: string;
  attribution?: string;
  /**
   * Where a 'manual' pack is downloaded by hand; it is handed out with the refusal to install.
   */
  manualUrl?: string;
  /**
   * With 'mapping' the plan for the whole pack counts a small fixed download instead of `size`. A
   * finished job clears the field.
   */
  update?: 'version' | 'mapping';
  languages?: string[];
  user?: boolean;
  favorite?: boolean;
  issues?: string[];
  tags?: string[];
  /** Packs that this one needs. */
  requires?: string[];
  /**
   * Makes the plan refuse a choice of single instruments; the pack as a whole can still be
   * planned.
   */
  wholeOnly?: boolean;
  /** Where it lies, when not in the first place. */
  location?: string;
}

/** A domain that never resolves. */
export const pageOf = (id: string): string => `https://${id.replaceAll('.', '-')}.example.invalid`;

/**
 * Picked by index, the second number in the pair given to `single`: [2, 1] means tier 2 with the
 * second licence.
 */
const LICENSES = ['夹具许可 0', '夹具署名许可', '夹具非商业许可', '夹具自定义条款'];

/**
 * `insts` is left out because `single` builds that list itself; changes to its one instrument go
 * in `inst`.
 */
type Extra = Partial<Omit<FixturePack, 'insts'>> & { inst?: Partial<FixtureInstrument> };

/**
 * States in which `single` marks its instrument as installed. 'partial' is absent because one flag
 * can't express it, so the pack in that state lists its instruments itself.
 */
const OWNED = new Set<PackState>(['installed', 'update', 'user', 'mounted']);

/** A pack of one instrument. */
function single(
  id: string,
  name: string,
  family: string,
  [tier, license]: [Tier, number],
  size: number,
  state: PackState,
  { inst, ...extra }: Extra = {},
): FixturePack {
  const title = `夹具 · ${name}`;
  const entry: FixtureInstrument = {
    entry: id,
    name: title,
    type: 'sfz',
    family,
    range: [21, 108],
    layers: 4,
    installed: OWNED.has(state),
    ...inst,
  };
  // `extra` comes last and wins over the defaults, so a voicebank can replace the kind
  // 'instrument'. A `size` passed that way would not be multiplied by MB.
  return {
    id: `fixture.${id}`,
    name: title,
    kind: 'instrument',
    tier,
    license: LICENSES[license],
    family: [family],
    size: size * MB,
    state,
    insts: [entry],
    ...extra,
  };
}

/**
 * The undefined values are deliberate keys: spreading them overwrites the default range and
 * layers, which leaving them out would not do.
 */
const kit = { kind: 'drumkit' as const, inst: { type: 'drums' as const, range: undefined, layers: undefined } };

/**
 * Gives the instruments one shared flag, for packs whose parts are all in the same state.
 */
const several = (installed: boolean, ...insts: Omit<FixtureInstrument, 'installed'>[]): FixtureInstrument[] =>
  insts.map((inst) => ({ installed, ...inst }));

/** Made-up packs in every state that a pack can be in. */
export const basePacks = (): FixturePack[] => [
  single('grand', '大钢琴', 'piano', [1, 0], 747, 'available', {
    tags: ['acoustic', 'warm'],
    inst: { layers: 16, arts: ['sustain', 'pedal'] },
  }),
  single('upright', '立式钢琴', 'piano', [1, 0], 34, 'installed', {
    tags: ['acoustic'],
    quality: 'draft',
    inst: { layers: 2, quality: 'draft' },
  }),
  {
    ...single('orchestra', '管弦', 'strings', [1, 0], 1374, 'installed'),
    family: ['strings', 'brass', 'woodwind', 'percussion'],
    insts: several(
      true,
      {
        entry: 'violins',
        name: '小提琴组',
        type: 'sfz',
        family: 'strings',
        range: [55, 100],
        arts: ['sustain', 'staccato', 'pizzicato'],
        layers: 3,
      },
      { entry: 'horn', name: '圆号', type: 'sfz', family: 'brass', range: [34, 77], layers: 2 },
      { entry: 'flute', name: '长笛', type: 'sfz', family: 'woodwind', range: [60, 96], layers: 2, quality: 'draft' },
      { entry: 'timpani', name: '定音鼓', type: 'sfz', family: 'percussion', range: [40, 57], layers: 3 },
    ),
  },
  single('drums1', '一档鼓组', 'drums', [1, 0], 38, 'installed', kit),
  single('drums2', '二档鼓组', 'drums', [2, 1], 87, 'installed', {
    ...kit,
    requires: ['fixture.drums1'],
    attribution: '夹具 · 二档鼓组，作者「夹具」，按夹具署名许可使用。',
  }),
  single('drums3', '三档鼓组', 'drums', [3, 2], 285, 'available', {
    ...kit,
    restrictions: ['non-commercial', 'share-alike'],
    terms: [
      '夹具条款第一条：只能用于非商业作品',
      '夹具条款第二条：改过的采样要按同样的条款分享',
      '夹具条款第三条：要署名',
      '夹具条款第四条：以原文为准',
    ].join('\n'),
  }),
  {
    ...single('keys', '电钢合集', 'electric-piano', [1, 0], 184, 'partial'),
    family: ['electric-piano', 'organ'],
    insts: [
      ...several(
        true,
        { entry: 'ep1', name: '电钢一', type: 'sfz', family: 'electric-piano', range: [28, 103], alone: true },
        { entry: 'ep2', name: '电钢二', type: 'sfz', family: 'electric-piano', range: [28, 103], alone: true },
      ),
      {
        entry: 'organ',
        name: '风琴',
        type: 'sfz',
        family: 'organ',
        range: [36, 96],
        quality: 'draft',
        alone: true,
        installed: false,
      },
    ],
  },
  single('synth', '合成音色', 'synth', [2, 1], 12, 'update', {
    update: 'mapping',
    attribution: '夹具 · 合成音色，作者「夹具」。',
    inst: { type: 'sf2', gm: 81, quality: 'draft' },
  }),
  single('guitar', '吉他', 'guitar', [3, 3], 420, 'manual', {
    manualUrl: `${pageOf('fixture.guitar')}/download`,
    restrictions: ['custom-terms'],
    terms: '夹具条款：以原文为准',
    inst: { range: [40, 88] },
  }),
  single('bass', '贝斯', 'bass', [1, 0], 96, 'unavailable', { inst: { range: [28, 67] } }),
  single('singer', '歌手甲', 'vocal', [2, 1], 310, 'installed', {
    kind: 'voicebank',
    languages: ['zh'],
    attribution: '夹具 · 歌手甲，作者「夹具」。',
    inst: { type: 'diffsinger', range: [55, 79] },
  }),
  single('singer3', '歌手乙', 'vocal', [3, 2], 520, 'available', {
    kind: 'voicebank',
    languages: ['ja'],
    restrictions: ['non-commercial'],
    terms: '夹具条款：只能用于非商业作品',
    inst: { type: 'utau', range: [57, 81] },
  }),
  {
    ...single('mine', '我的音色库', 'piano', [3, 0], 0, 'user', { user: true, restrictions: ['custom-terms'] }),
    license: '用户自备',
    insts: several(
      true,
      { entry: 'mine1', name: '夹具 · 自备甲', type: 'sfz', family: 'piano' },
      { entry: 'mine2', name: '夹具 · 自备乙', type: 'sf2', family: 'synth' },
    ),
  },
];

const FAMILIES = 'piano strings brass woodwind synth guitar bass drums percussion ethnic'.split(' ');
/**
 * Repeats every five packs. 'available' stands twice, so it covers 120 of the 300, and the other
 * three states 60 each.
 */
const STATES: PackState[] = ['installed', 'available', 'unavailable', 'available', 'manual'];

/** Enough packs to see whether the list stays fast. */
export const bigPacks = (): FixturePack[] =>
  Array.from({ length: 300 }, (_, i) => {
    const number = String(i + 1).padStart(3, '0');
    const state = STATES[i % STATES.length];
    // The index alone decides everything, so the list is the same on every run. For i = 4 this
    // gives number 005, family synth, tier 2, 14 MB and state 'manual'.
    const pack = single(
      `big${number}`,
      `编号 ${number}`,
      FAMILIES[i % 10],
      [((i % 3) + 1) as Tier, 0],
      10 + (i % 90),
      state,
    );
    // Ten instruments step through the ten families starting at the pack's own, so each family
    // occurs once in every pack.
    const insts = Array.from(
      { length: 10 },
      (__, n): FixtureInstrument => ({
        entry: `e${n}`,
        name: `${number}-${n + 1}`,
        type: 'sfz',
        family: FAMILIES[(i + n) % 10],
        range: [36, 96],
        installed: state === 'installed',
      }),
    );
    // Replaces the single instrument made above. For states other than 'manual' the spread of
    // `false` adds nothing.
    return { ...pack, insts, ...(state === 'manual' && { manualUrl: pageOf(pack.id) }) };
  });
