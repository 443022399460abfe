/*
 * Supplies the words that `sampleIn` lays over one fixed arrangement of cards. It picks the entry
 * of a language, spreads `scattered`, `power` and `evening` into cards to which it adds colour,
 * formula and picture, and makes a card with only a title from each string in `tries`. The titles
 * of the three branches are not kept here, because `sampleIn` reads them from the headings and the
 * tip line of the markdown. An entry therefore works only together with the `sky.*.md` of the same
 * language.
 */
import type { Lang } from '@lumivane/core/i18n';

/** What the cards of the sample say; all else stands in its text. */
export interface CardWords {
  /** The set's name. */
  name: string;
  /** Quotations stand in the text word for word. */
  scattered: { excerpt: string; note: string };
  /**
   * Has a title where the other two have an excerpt, since this card shows the formula that
   * `sampleIn` adds after spreading these words. The test then looks for the formula in the text
   * instead of an excerpt. The notes round their numbers differently: a third shorter gives
   * (3/2)^4, about 5.06, and three tenths shorter, as in Chinese and Japanese, gives (1/0.7)^4,
   * about 4.16. Both are more than four times.
   */
  power: { title: string; note: string };
  /**
   * The excerpt is compared as an exact string, so a straight apostrophe in place of a curly one,
   * or a different space before a semicolon, no longer matches the markdown. It must also occur
   * there just once, or the test fails. `sampleIn` adds the orange colour and the picture, which
   * is why the note can speak of two paths.
   */
  evening: { excerpt: string; note: string };
  /**
   * The tuple fixes the number at four, so an entry with three or five strings does not compile.
   * The labels are not checked against the words, however: the order here becomes the order of the
   * cards, and two swapped strings go unnoticed. The third speaks of "this card" and means the one
   * that bears it as a title, so it has to stay a card of its own.
   */
  tries: [select: string, edit: string, drag: string, undo: string];
}

/**
 * `Record<Lang, …>` makes the compiler ask for an entry as soon as `Lang` gains a language, and
 * `sampleIn` relies on that by indexing without a fallback. A missing markdown file is not caught
 * by types: its text becomes empty, the title too, and the file name shrinks to `.md`, whose three
 * characters fail the test's demand for more than six. Whoever rewords an excerpt here has to
 * reword the same sentence in the markdown.
 */
export const cardWords: Record<Lang, CardWords> = {
  zh: {
    name: '从这里开始',
    scattered: { excerpt: '蓝光散得最多，红光几乎照直走。', note: '点一下这张卡片，左边就会翻到这句话。' },
    power: { title: '四次方', note: '波长短三成，散射就强四倍多。' },
    evening: {
      excerpt: '蓝光在路上几乎散尽，剩下橙和红，慢慢染过云底。',
      note: '同一束阳光，两条路：正午短，傍晚长。',
    },
    tries: [
      '在左边选中一句话，点一个颜色',
      '双击一张卡片，改里面的字',
      '把这张卡片拖到另一张上面',
      '按 ⌘Z，一步一步退回来',
    ],
  },
  en: {
    name: 'Start here',
    scattered: {
      excerpt: 'Blue light scatters most; red light goes almost straight on.',
      note: 'Click this card, and the text on the left turns to this sentence.',
    },
    power: { title: 'To the fourth power', note: 'A wave a third shorter scatters over four times as much.' },
    evening: {
      excerpt:
        'Nearly all the blue is lost on the way; orange and red remain, and slowly colour the clouds from below.',
      note: 'The same sunlight on two paths: short at noon, long in the evening.',
    },
    tries: [
      'Select a sentence on the left and pick a colour',
      'Double-click a card to edit its text',
      'Drag this card onto another one',
      'Press ⌘Z to go back step by step',
    ],
  },
  de: {
    name: 'Hier geht’s los',
    scattered: {
      excerpt: 'Blaues Licht wird am stärksten gestreut, rotes läuft fast geradeaus weiter.',
      note: 'Klicken Sie auf diese Karte, und der Text links springt zu diesem Satz.',
    },
    power: {
      title: 'Hoch vier',
      note: 'Eine um ein Drittel kürzere Welle wird mehr als viermal so stark gestreut.',
    },
    evening: {
      excerpt:
        'Fast alles Blau geht unterwegs verloren; Orange und Rot bleiben übrig und färben die Wolken langsam von unten.',
      note: 'Dasselbe Sonnenlicht auf zwei Wegen: mittags kurz, abends lang.',
    },
    tries: [
      'Links einen Satz markieren und eine Farbe wählen',
      'Eine Karte doppelt anklicken und ihren Text ändern',
      'Diese Karte auf eine andere ziehen',
      'Mit ⌘Z Schritt für Schritt zurückgehen',
    ],
  },
  fr: {
    name: 'Commencez ici',
    scattered: {
      excerpt: 'La lumière bleue s’éparpille le plus ; la rouge continue presque tout droit.',
      note: 'Cliquez sur cette fiche, et le texte à gauche va jusqu’à cette phrase.',
    },
    power: {
      title: 'À la puissance quatre',
      note: 'Une onde un tiers plus courte s’éparpille plus de quatre fois plus.',
    },
    evening: {
      excerpt:
        'Presque tout le bleu se perd en chemin ; il reste l’orange et le rouge, qui colorent lentement les nuages par en dessous.',
      note: 'La même lumière sur deux chemins : court à midi, long le soir.',
    },
    tries: [
      'Sélectionner une phrase à gauche et choisir une couleur',
      'Double-cliquer sur une fiche pour modifier son texte',
      'Faire glisser cette fiche sur une autre',
      'Appuyer sur ⌘Z pour revenir en arrière pas à pas',
    ],
  },
  es: {
    name: 'Empieza aquí',
    scattered: {
      excerpt: 'La luz azul es la que más se dispersa; la roja sigue casi en línea recta.',
      note: 'Haz clic en esta tarjeta y el texto de la izquierda irá a esta frase.',
    },
    power: { title: 'A la cuarta potencia', note: 'Una onda un tercio más corta se dispersa más de cuatro veces más.' },
    evening: {
      excerpt:
        'Casi todo el azul se pierde por el camino; quedan el naranja y el rojo, que poco a poco tiñen las nubes desde abajo.',
      note: 'La misma luz por dos caminos: corto al mediodía, largo al atardecer.',
    },
    tries: [
      'Selecciona una frase a la izquierda y elige un color',
      'Haz doble clic en una tarjeta para cambiar su texto',
      'Arrastra esta tarjeta sobre otra',
      'Pulsa ⌘Z para volver atrás paso a paso',
    ],
  },
  pt: {
    name: 'Comece aqui',
    scattered: {
      excerpt: 'A luz azul é a que mais se espalha; a vermelha segue quase em linha reta.',
      note: 'Clique neste cartão, e o texto à esquerda vai até esta frase.',
    },
    power: { title: 'À quarta potência', note: 'Uma onda um terço mais curta se espalha mais de quatro vezes mais.' },
    evening: {
      excerpt:
        'Quase todo o azul se perde no caminho; sobram o laranja e o vermelho, que aos poucos tingem as nuvens por baixo.',
      note: 'A mesma luz por dois caminhos: curto ao meio-dia, longo no fim da tarde.',
    },
    tries: [
      'Selecione uma frase à esquerda e escolha uma cor',
      'Clique duas vezes em um cartão para editar o texto',
      'Arraste este cartão até outro',
      'Pressione ⌘Z para voltar passo a passo',
    ],
  },
  it: {
    name: 'Comincia da qui',
    scattered: {
      excerpt: 'La luce blu si sparpaglia più di tutte; la rossa tira quasi dritto.',
      note: 'Clicca questa scheda, e il testo a sinistra va a questa frase.',
    },
    power: {
      title: 'Alla quarta potenza',
      note: 'Un’onda più corta di un terzo si sparpaglia più di quattro volte tanto.',
    },
    evening: {
      excerpt:
        'Il blu si perde quasi tutto per strada; restano l’arancione e il rosso, che pian piano colorano le nuvole da sotto.',
      note: 'La stessa luce su due strade: corta a mezzogiorno, lunga la sera.',
    },
    tries: [
      'Seleziona una frase a sinistra e scegli un colore',
      'Fai doppio clic su una scheda per modificarne il testo',
      'Trascina questa scheda su un’altra',
      'Premi ⌘Z per tornare indietro passo passo',
    ],
  },
  ru: {
    name: 'Начните здесь',
    scattered: {
      excerpt: 'Синий свет рассеивается сильнее всего, а красный идёт почти прямо.',
      note: 'Щёлкните по этой карточке, и текст слева перейдёт к этому предложению.',
    },
    power: {
      title: 'В четвёртой степени',
      note: 'Волна короче на треть, а рассеивается в четыре с лишним раза сильнее.',
    },
    evening: {
      excerpt:
        'Почти весь синий теряется по дороге; остаются оранжевый и красный, и они понемногу окрашивают облака снизу.',
      note: 'Один и тот же свет, два пути: в полдень короткий, вечером длинный.',
    },
    tries: [
      'Выделите предложение слева и выберите цвет',
      'Дважды щёлкните по карточке, чтобы изменить её текст',
      'Перетащите эту карточку на другую',
      'Нажимайте ⌘Z, чтобы вернуться шаг за шагом',
    ],
  },
  ja: {
    name: 'はじめに',
    scattered: {
      excerpt: 'いちばんよく散らばるのは青い光で、赤い光はほとんどまっすぐ進みます。',
      note: 'このカードをクリックすると、左の文章がこの文まで動きます。',
    },
    power: { title: '4 乗', note: '波長が 3 割短いだけで、散らばり方は 4 倍以上になります。' },
    evening: {
      excerpt: '青い光は途中でほとんど散ってしまい、残ったオレンジと赤が、雲を下からゆっくり染めていきます。',
      note: '同じ光の二つの道。昼は短く、夕方は長い。',
    },
    tries: [
      '左の文を選んで、色をクリック',
      'カードをダブルクリックして文字を直す',
      'このカードを別のカードの上へドラッグ',
      '⌘Z で一つずつ元に戻す',
    ],
  },
  ko: {
    name: '여기서 시작',
    scattered: {
      excerpt: '파란빛이 가장 많이 흩어지고, 붉은빛은 거의 곧게 나아갑니다.',
      note: '이 카드를 클릭하면 왼쪽 글이 이 문장으로 옮겨 갑니다.',
    },
    power: { title: '네제곱', note: '파장이 3분의 1 짧으면 네 배 넘게 흩어집니다.' },
    evening: {
      excerpt: '파란빛은 오는 길에 거의 다 흩어지고, 남은 주황빛과 붉은빛이 구름을 아래에서부터 천천히 물들입니다.',
      note: '같은 햇빛, 두 갈래 길: 한낮에는 짧고 저녁에는 깁니다.',
    },
    tries: [
      '왼쪽에서 문장을 선택하고 색 고르기',
      '카드를 더블클릭해서 글 고치기',
      '이 카드를 다른 카드 위로 끌어다 놓기',
      '⌘Z로 한 단계씩 되돌리기',
    ],
  },
};
