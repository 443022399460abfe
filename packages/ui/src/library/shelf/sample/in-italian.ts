/*
 * Holds the whole Italian sample as one literal: the imported markdown as its text and three
 * branches of cards beside it. The lookup in `texts.ts` files it under `it`.
 */
import { FORMULA, type Sample } from './sample.ts';
import text from './sky.it.md?raw';

/**
 * `fileName` repeats the first branch's title with `.md` added, so the two change together. The
 * excerpts are meant to quote `text` letter by letter, curly apostrophes included. The note on the
 * fourth power holds: a wave a third shorter gives (3/2)^4, about 5.06.
 */
export const inItalian: Sample = {
  name: 'Comincia da qui',
  fileName: 'Perché il cielo è blu.md',
  text,
  cards: [
    {
      title: 'Perché il cielo è blu',
      below: [
        {
          excerpt: 'La luce blu si sparpaglia più di tutte; la rossa tira quasi dritto.',
          color: 'blue',
          note: 'Clicca questa scheda, e il testo a sinistra va a questa frase.',
        },
        {
          title: 'Alla quarta potenza',
          formula: FORMULA,
          color: 'yellow',
          note: 'Un’onda più corta di un terzo si sparpaglia più di quattro volte tanto.',
        },
      ],
    },
    {
      title: 'Perché la sera è rossa',
      below: [
        {
          excerpt:
            'Il blu si perde quasi tutto per strada; restano l’arancione e il rosso, che pian piano colorano le nuvole da sotto.',
          color: 'orange',
          picture: true,
          note: 'La stessa luce su due strade: corta a mezzogiorno, lunga la sera.',
        },
      ],
    },
    {
      title: 'Provaci',
      color: 'green',
      below: [
        { title: 'Seleziona una frase a sinistra e scegli un colore' },
        { title: 'Fai doppio clic su una scheda per modificarne il testo' },
        { title: 'Trascina questa scheda su un’altra' },
        { title: 'Premi ⌘Z per tornare indietro passo passo' },
      ],
    },
  ],
};
