/*
 * Adds, removes and restyles the pages of a handwriting notebook from one menu. A finished change
 * goes through `update`, which takes a function from one notebook to the next and a label for the
 * step. A colour or spacing that is still being tried goes to `onLive` instead.
 */
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { InkNotebook, InkPage } from '@lumivane/core/ink';
import { MenuLayer } from '../../../kit/controls/index.ts';
import type { UpdateInk } from '../document/use-ink-doc.ts';
import { PaperControls } from '../paper/PaperControls.tsx';
import type { Paper } from '../paper/paper.ts';
import { changePage } from './InkPaperPage.tsx';

/** Puts an empty page at this index, with the pattern of its neighbour. */
export const addPage = (update: UpdateInk<InkNotebook>, at: number): void =>
  update((book) => {
    // The page before the gap gives the pattern. At index 0 there is none, so the page now
    // standing there gives it: with grid then dots, inserting at 0 or at 1 makes a grid page. A
    // neighbour without a pattern counts as lines.
    const bg = (book.pages[at - 1] ?? book.pages[at])?.bg ?? 'lines';
    return { ...book, pages: book.pages.toSpliced(at, 0, { id: newId(), bg, ink: [] }) };
  }, tx('加一页'));

interface PageMenuProps {
  x: number;
  y: number;
  book: InkNotebook;
  page: InkPage;
  update: UpdateInk<InkNotebook>;
  onLive: (paper: Paper | null) => void;
  onClose: () => void;
}

/** The pattern is the page's own; colour and spacing are the whole notebook's. */
export function PageMenu({ x, y, book, page, update, onLive, onClose }: PageMenuProps) {
  // `page` has to be the very object held in `book.pages`, as indexOf compares by identity and
  // gives -1 for a copy.
  const at = book.pages.indexOf(page);
  // Looks for the id in the book that `update` hands over, so it does not depend on the index
  // taken above.
  const remove = () =>
    update((now) => ({ ...now, pages: now.pages.filter(({ id }) => id !== page.id) }), tx('删除这一页'));
  const item = (label: string, run: () => void, className = 'menu-item') => (
    <button
      type="button"
      className={className}
      onClick={() => {
        // Closing first does not change what `run` acts on, since it keeps the index and page of
        // this render.
        onClose();
        run();
      }}
    >
      {label}
    </button>
  );
  return (
    <MenuLayer x={x} y={y} role="dialog" label={tx('这一页的操作')} onClose={onClose}>
      <PaperControls
        value={{ ...book, bg: page.bg }}
        onLive={onLive}
        onChange={({ bg, ...whole }, label) =>
          update(bg ? changePage(page.id, () => ({ bg })) : (now) => ({ ...now, ...whole }), label)
        }
      />
      <hr className="menu-sep" />
      {item(tx('在前面加一页'), () => addPage(update, at))}
      {item(tx('在后面加一页'), () => addPage(update, at + 1))}
      {book.pages.length > 1 && item(tx('删除这一页'), remove, 'menu-item red')}
    </MenuLayer>
  );
}
