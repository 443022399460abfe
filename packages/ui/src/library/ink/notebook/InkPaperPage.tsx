/*
 * Draws one notebook sheet: paper, excerpt marks, the ink layer and a footer with the page number.
 * Edits from the ink layer are wrapped into functions of the whole notebook and passed to update,
 * so they apply to the book as it is then, not as it was rendered.
 */
import { tx } from '@lumivane/core/i18n';
import { type InkNotebook, type InkPage, paperSizeFactor } from '@lumivane/core/ink';
import { Ellipsis } from 'lucide-react';
import type { UpdateInk } from '../document/use-ink-doc.ts';
import { type InkMark, InkMarks } from '../excerpt/marks.tsx';
import type { InkChange } from '../layer/content.ts';
import { InkLayer } from '../layer/InkLayer.tsx';
import { paperStyle } from '../paper/paper.ts';

/**
 * The change returns only the fields that differ. Other pages stay the same objects, and an
 * unknown id changes none.
 */
export const changePage = (id: string, change: (page: InkPage) => Partial<InkPage>) => (book: InkNotebook) => ({
  ...book,
  pages: book.pages.map((page) => (page.id === id ? { ...page, ...change(page) } : page)),
});

/** A page that was deleted elsewhere while somebody writes on it comes back with what is written. */
const writeOn = (page: InkPage, index: number, change: InkChange) => (book: InkNotebook) => {
  // With the second page gone from [first, page, last], index 1 puts it back between the other
  // two. An index beyond the end appends it.
  const isThere = book.pages.some(({ id }) => id === page.id);
  const pages = isThere ? book.pages : book.pages.toSpliced(index, 0, page);
  return changePage(page.id, change)({ ...book, pages });
};

interface InkPaperPageProps {
  set: string;
  book: InkNotebook;
  page: InkPage;
  /** Counted from 1. */
  number: number;
  /**
   * In pixels from the top of the column; width is in pixels too.
   */
  top: number;
  width: number;
  marks: InkMark[];
  flashed: string | null;
  update: UpdateInk<InkNotebook>;
  /** Absent where the page can only be read. */
  onMenu?: (x: number, y: number) => void;
}

/** One sheet of a notebook, with its number below it. */
export function InkPaperPage({
  set,
  book,
  page,
  number,
  top,
  width,
  marks,
  flashed,
  update,
  onMenu,
}: InkPaperPageProps) {
  // Goes to the paper and the ink layer alike, so ruling and strokes follow one scale.
  const sizeFactor = paperSizeFactor(book);
  const paper = paperStyle({ ...book, bg: page.bg }, width, sizeFactor);
  return (
    <section className="ink-sheet" style={{ top, width }}>
      <div
        className="ink-paper"
        data-page={page.id}
        data-bg={page.bg}
        style={{ ...paper, height: width * book.aspect }}
      >
        <InkMarks marks={marks.filter((mark) => mark.page === page.id)} unit={width} flashed={flashed} />
        <InkLayer
          set={set}
          ink={page.ink}
          texts={page.texts}
          width={width}
          sizeFactor={sizeFactor}
          onEdit={(change, label) => update(writeOn(page, number - 1, change), label)}
        />
      </div>
      <footer>
        {number}
        {onMenu && (
          <button
            type="button"
            className="icon-btn"
            title={tx('这一页：换纸、加页、删除')}
            aria-label={tx('这一页的操作')}
            aria-haspopup="dialog"
            onClick={({ currentTarget }) => {
              // In window coordinates: a button with left 400 and bottom 600 opens the menu at
              // 250, 604.
              const { left, bottom } = currentTarget.getBoundingClientRect();
              onMenu(left - 150, bottom + 4);
            }}
          >
            <Ellipsis size={15} aria-hidden />
          </button>
        )}
      </footer>
    </section>
  );
}
