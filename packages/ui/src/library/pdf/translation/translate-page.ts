import { tx } from '@lumivane/core/i18n';
import {
  failureText,
  isInTargetLanguage,
  type TranslationItem,
  targetLanguage,
  translateItems,
} from '../../../text/translation/index.ts';
import { analysePage } from '../analysis/analyse-page.ts';
import { blockMarkdown } from '../analysis/blocks.ts';
import { plainText } from '../analysis/markup.ts';
import { isProse, type Paragraph } from '../analysis/paragraphs.ts';
import type { PdfDocument } from '../document/open.ts';
import { changeInserts, scrollToPlace } from '../navigation/scrolling.ts';
import type { Reader } from '../state/reader.ts';
import type { Translated, TranslationWork } from '../state/translation.ts';
import { translatePageImage } from './page-image.ts';
import { type Passage, passagesOf } from './passages.ts';

const WAITING = { st: 'loading', text: '' as string, tex: [] as string[] } as const;
/** The height of a band that waits, in sizes of its letters. */
const WAITING_HEIGHT = 2.2;

/** Puts a band in place of the one with its id. Bands at one height keep the order of their ids. */
function setBand(reader: Reader, id: string, band: Translated | null): void {
  const others = reader.store.getState().translations.filter((each) => each.id !== id);
  const translations = band ? [...others, band].sort((one, other) => (one.id < other.id ? -1 : 1)) : others;
  changeInserts(reader, { translations });
}

/** Pages fail side by side, and one button tries all of them again. */
function noteFailure({ store }: Reader, error: unknown, retry: () => void): void {
  const former = store.getState().translationProblem?.retry;
  const retryAll = () => {
    former?.();
    retry();
  };
  store.setState({ translationProblem: { text: failureText(error), retry: retryAll } });
}

/** Runs a job that the reader shows and can stop. Its bands that still wait at the end go. */
async function work(
  reader: Reader,
  page: number,
  retry: () => void,
  job: (opened: PdfDocument, signal: AbortSignal, wait: (band: Translated) => void) => Promise<void>,
): Promise<void> {
  const { store } = reader;
  const { opened, translationWork } = store.getState();
  if (!opened) return;
  const own: TranslationWork = { page, stop: new AbortController() };
  const waiting = new Set<Translated>();
  const end = () => {
    const { translations, translationWork } = store.getState();
    changeInserts(reader, { translations: translations.filter((band) => !waiting.has(band)) });
    store.setState({ translationWork: translationWork.filter((each) => each !== own) });
  };
  const { signal } = own.stop;
  signal.addEventListener('abort', end);
  store.setState({ translationWork: [...translationWork, own] });
  try {
    await job(opened, signal, (band) => {
      waiting.add(band);
      setBand(reader, band.id, band);
    });
  } catch (error) {
    if (!signal.aborted) noteFailure(reader, error, retry);
  }
  end();
}

/** Rows of numbers and lines of code are left as they are. */
const isWorded = (prose: string): boolean => prose.replace(/\P{L}/gu, '').length >= prose.replace(/\s/g, '').length / 2;

const itemOf = ({ text, formulas, lines }: Paragraph, id: number): TranslationItem => ({
  id: String(id),
  text,
  plain: lines.map(({ chars }) => plainText(chars)).join(' '),
  math: formulas > 0 || text.includes('$'),
});

function contentOf({ block }: Passage, answers: Map<Paragraph, string | null>) {
  const [first] = block.paras;
  if (!block.paras.some((paragraph) => answers.get(paragraph))) return null;
  if (block.kind === 'one' && !first!.item) return { text: answers.get(first!)!, tex: first!.tex };
  // Rows that reach into one another are a matrix or cases, which would come out taken apart.
  const isStacked = block.paras.some(({ top, fs }, at) => at > 0 && top < block.paras[at - 1]!.bottom - 0.2 * fs);
  const paras = block.paras.filter(({ display }) => !display || !isStacked);
  return {
    text: blockMarkdown({ ...block, paras }, (paragraph) => answers.get(paragraph) ?? paragraph.text),
    tex: [],
    md: true,
  };
}

/** Translates what a page says and has no band yet; with a point, only the passage there. */
export function translatePage(reader: Reader, page: number, point?: { x: number; y: number }): Promise<void> {
  const retry = () => void translatePage(reader, page, point);
  return work(reader, page, retry, async (opened, signal, wait) => {
    const passages = passagesOf(await analysePage(opened, page));
    signal.throwIfAborted();
    const lang = targetLanguage();
    const shown = new Set(reader.store.getState().translations.map(({ id }) => id));
    const isMeant = ({ top, bottom, place }: Passage) =>
      !point || (point.y >= top && point.y <= bottom && point.x >= place.x0 && point.x <= place.x1);
    const asked = passages.flatMap((passage, index) => {
      const id = `tr ${page} ${String(index).padStart(4, '0')}`;
      const foreign = passage.block.paras.filter(
        (paragraph) => !paragraph.display && isProse(paragraph, isWorded) && !isInTargetLanguage(paragraph.prose, lang),
      );
      if (shown.has(id) || !isMeant(passage) || foreign.length === 0) return [];
      const original = { top: passage.top, bottom: passage.bottom };
      const band = { id, page, original, ...passage.place, h: WAITING_HEIGHT * passage.place.fs };
      wait({ ...band, ...WAITING, y0: undefined });
      return foreign.map((paragraph) => ({ paragraph, passage, foreign, band }));
    });
    if (asked.length === 0 && !point) {
      if (![...shown].some((id) => id.startsWith(`tr ${page} `))) noteNothingToDo(reader, page, passages.length > 0);
      return;
    }

    const answers = new Map<Paragraph, string | null>();
    let failure: unknown = new Error(tx('有些段落没有得到可用的译文'));
    const results = await translateItems(
      asked.map(({ paragraph }, at) => itemOf(paragraph, at)),
      lang,
      {
        signal,
        onFailure: (error) => {
          failure = error;
        },
        onResult: ({ id, text }) => {
          const { paragraph, passage, foreign, band } = asked[Number(id)]!;
          answers.set(paragraph, text);
          if (!foreign.every((each) => answers.has(each))) return;
          const content = contentOf(passage, answers);
          setBand(reader, band.id, content && { ...band, ...content });
        },
      },
    );
    if (results.some(({ error }) => error)) throw failure;
  });
}

/** Says why the page that is being read gets no translation, unless another page has shown one. */
function noteNothingToDo({ store }: Reader, page: number, hasText: boolean): void {
  const { page: read, translations, translationProblem } = store.getState();
  if (page !== read || translations.length > 0 || translationProblem) return;
  const text = hasText
    ? tx('这一页已经是要译成的语言。可以在翻译选项里换一种。')
    : tx('这一页没有可以读出的文字。试试「按图翻译这一页」。');
  store.setState({ translationProblem: { text } });
}

/** Below the page, in letters and margins like those of a book. */
const WHOLE_PAGE = { at: 1, h: 0.04, fs: 0.015, x0: 0.08, x1: 0.92, md: true };

/** Translates a page from its picture, and goes to where the translation comes. */
export function translatePicture(reader: Reader, page: number): Promise<void> {
  const retry = () => void translatePicture(reader, page);
  return work(reader, page, retry, async (opened, signal, wait) => {
    const size = reader.store.getState().sizes[page - 1];
    const fs = WHOLE_PAGE.fs * (size ? (Math.SQRT2 * size.w) / size.h : 1);
    const band = { ...WHOLE_PAGE, id: `whole ${page}`, page, fs, tex: [] };
    wait({ ...band, ...WAITING });
    requestAnimationFrame(() => scrollToPlace(reader, page, 0.999, Infinity));
    const text = await translatePageImage(opened, page, signal);
    if (!text) throw new Error(tx('模型没有给出译文'));
    setBand(reader, band.id, { ...band, text });
  });
}
