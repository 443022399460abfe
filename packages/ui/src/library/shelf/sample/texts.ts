/*
 * Keeps complete samples for Chinese and English as literals, adds the Italian one, and picks by
 * the interface's language. The markdown comes in through static `?raw` imports, so `sampleTexts`
 * can answer at once, where `sampleIn` has to wait for its text to load.
 */
import { getLang, type Lang } from '@lumivane/core/i18n';
import { inItalian } from './in-italian.ts';
import { FORMULA, type Sample } from './sample.ts';
import english from './sky.en.md?raw';
import chinese from './sky.zh.md?raw';

/**
 * These words also stand in `cardWords.zh`, so a change to one belongs in the other. The note
 * speaks of three tenths shorter, which gives (1/0.7)^4, about 4.16.
 */
const inChinese: Sample = {
  name: '从这里开始',
  fileName: '天为什么是蓝的.md',
  text: chinese,
  cards: [
    {
      title: '天为什么是蓝的',
      below: [
        { excerpt: '蓝光散得最多，红光几乎照直走。', color: 'blue', note: '点一下这张卡片，左边就会翻到这句话。' },
        { title: '四次方', formula: FORMULA, color: 'yellow', note: '波长短三成，散射就强四倍多。' },
      ],
    },
    {
      title: '傍晚为什么红',
      below: [
        {
          excerpt: '蓝光在路上几乎散尽，剩下橙和红，慢慢染过云底。',
          color: 'orange',
          picture: true,
          note: '同一束阳光，两条路：正午短，傍晚长。',
        },
      ],
    },
    {
      title: '试一试',
      color: 'green',
      below: [
        { title: '在左边选中一句话，点一个颜色' },
        { title: '双击一张卡片，改里面的字' },
        { title: '把这张卡片拖到另一张上面' },
        { title: '按 ⌘Z，一步一步退回来' },
      ],
    },
  ],
};

/**
 * Serves each language that has no entry in `samples`, so it has to be complete by itself. A third
 * shorter gives (3/2)^4, about 5.06, hence "over four times".
 */
const inEnglish: Sample = {
  name: 'Start here',
  fileName: 'Why the sky is blue.md',
  text: english,
  cards: [
    {
      title: 'Why the sky is blue',
      below: [
        {
          excerpt: 'Blue light scatters most; red light goes almost straight on.',
          color: 'blue',
          note: 'Click this card, and the text on the left turns to this sentence.',
        },
        {
          title: 'To the fourth power',
          formula: FORMULA,
          color: 'yellow',
          note: 'A wave a third shorter scatters over four times as much.',
        },
      ],
    },
    {
      title: 'Why evenings are red',
      below: [
        {
          excerpt:
            'Nearly all the blue is lost on the way; orange and red remain, and slowly colour the clouds from below.',
          color: 'orange',
          picture: true,
          note: 'The same sunlight on two paths: short at noon, long in the evening.',
        },
      ],
    },
    {
      title: 'Try it',
      color: 'green',
      below: [
        { title: 'Select a sentence on the left and pick a colour' },
        { title: 'Double-click a card to edit its text' },
        { title: 'Drag this card onto another one' },
        { title: 'Press ⌘Z to go back step by step' },
      ],
    },
  ],
};

/**
 * English is left out on purpose of the type: `Partial` lets a lookup miss, and the miss leads to
 * `inEnglish`. With `de`, for example, the lookup gives undefined and the English sample is
 * returned.
 */
const samples: Partial<Record<Lang, Sample>> = { zh: inChinese, it: inItalian };

/** The sample in the interface's language, or else in English. */
export const sampleTexts = (): Sample => samples[getLang()] ?? inEnglish;
