/*
 * Shows the contents of the open PDF and lets the reader have a model make them, cancel that, or
 * go back to the PDF's own. The state lives in the store that `contentsOf` keeps for each
 * document, so these components only read it and call its functions. A made outline takes
 * precedence over the PDF's own one. Choosing an entry scrolls the reader, and the reader's page
 * and position in turn decide which entry is active.
 */
import { tx } from '@lumivane/core/i18n';
import { Sparkles, Undo2 } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { openSettings, useAppStore } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { PAGE } from '../navigation/follow-jump.ts';
import { scrollToPlace } from '../navigation/scrolling.ts';
import { useReader, useReaderState } from '../state/reader.ts';
import { type Contents, contentsOf } from './contents.ts';
import { OutlineRow } from './OutlineRow.tsx';
import { activeItem, type ContentsItem } from './outline.ts';

function NoContents({ make }: Pick<Contents, 'make'>) {
  // Undefined where the platform offers no AI; then the message stands without a button.
  const ai = useAppStore((app) => app.platform?.ai);
  // Stays false until the status is known, so the button first offers to make the contents rather
  // than to open the settings.
  const [modelMissing, setModelMissing] = useState(false);
  useEffect(() => {
    // Whatever else is wrong is told when the contents are asked for.
    const check = () =>
      ai?.status().then(
        ({ available }) => setModelMissing(available.length === 0),
        () => {},
      );
    void check();
    // The returned value is the effect's cleanup, which ends the subscription. The check runs
    // again on each change, so signing in to a model in the settings changes the button without
    // reopening the panel.
    return ai?.onModelsChanged(check);
  }, [ai]);
  return (
    <div className="pdf-contents-none">
      <p className="read-none">
        {modelMissing ? tx('没有目录。在设置里登录 AI 后可以用 AI 生成。') : tx('这份 PDF 没有目录')}
      </p>
      {ai && (
        <button type="button" className="btn s" onClick={() => (modelMissing ? openSettings('ai') : void make())}>
          <Sparkles size={14} aria-hidden />
          {modelMissing ? tx('打开设置') : tx('让 AI 读全文整理出目录')}
        </button>
      )}
    </div>
  );
}

/** Says whose contents these are, and offers the others. */
function Origin({ contents }: { contents: Contents }) {
  // The order of the cases matters: work in progress hides everything else, so a second run cannot
  // be started from here, and only then is it asked whether there are any contents.
  const { own, made, making } = useStore(contents.store);
  const hasModels = useAppStore((app) => Boolean(app.platform?.ai));
  if (making) {
    return (
      <div className="pdf-contents-origin" role="status">
        <span>{tx('✦ AI 正在阅读全文、整理目录…')}</span>
        <button type="button" className="btn s" onClick={contents.cancel}>
          {tx('取消')}
        </button>
      </div>
    );
  }
  // An empty outline of the PDF counts as none, but only while no model has made one.
  if (!made && !own?.length) return <NoContents make={contents.make} />;
  return (
    <div className="pdf-contents-origin">
      <span>{made ? tx('✦ AI 生成的目录') : tx('PDF 自带目录')}</span>
      {made && Boolean(own?.length) && (
        <IconButton label={tx('恢复 PDF 自带目录')} onClick={() => void contents.restore()}>
          <Undo2 size={15} aria-hidden />
        </IconButton>
      )}
      {hasModels && (
        <IconButton
          label={made ? tx('让 AI 读全文整理出目录') : tx('让 AI 重新整理目录，替换 PDF 自带目录')}
          onClick={() => void contents.make()}
        >
          <Sparkles size={15} aria-hidden />
        </IconButton>
      )}
    </div>
  );
}

function Entries({ items }: { items: ContentsItem[] }) {
  const reader = useReader();
  const page = useReaderState((state) => state.page);
  const y = useReaderState((state) => state.placeY);
  // Position changes come often while scrolling; the search through the tree is repeated only when
  // the page, the height or the items differ.
  const active = useMemo(() => activeItem(items, page, y), [items, page, y]);
  // An entry without a known height leads to the top of its page.
  const goto = (page: number, y = 0) => scrollToPlace(reader, page, y, PAGE);
  return (
    <ul>
      {items.map((item, index) => (
        <OutlineRow key={index} item={item} depth={0} active={active} onGoto={goto} />
      ))}
    </ul>
  );
}

function OpenContents({ contents, shown }: { contents: Contents; shown: boolean }) {
  const { own, made, error } = useStore(contents.store);
  // Until the PDF's outline has been read nothing is shown, so the message that there are no
  // contents does not flash up first.
  if (!own) return null;
  // The origin line is mounted only while the tab is shown, so the model check in it runs anew on
  // each opening. The key makes React build the rows afresh when made and own contents change
  // places; they are keyed by index and would otherwise hand their state to unrelated entries.
  return (
    <>
      {shown && <Origin contents={contents} />}
      {error && (
        <p className="read-none pdf-contents-error" role="alert">
          {error}
        </p>
      )}
      <Entries key={made ? 'made' : 'own'} items={made ?? own} />
    </>
  );
}

/** The contents that the PDF brings with it, or those that a model made. */
export function ContentsPanel({ shown }: { shown: boolean }) {
  const { set } = useReader();
  const opened = useReaderState((state) => state.opened);
  // Hiding instead of unmounting keeps the rows' state. Calling `contentsOf` on every render is
  // fine, as it returns the same object for the same document.
  return (
    <div className="read-contents" hidden={!shown}>
      {opened && <OpenContents contents={contentsOf(set, opened)} shown={shown} />}
    </div>
  );
}
