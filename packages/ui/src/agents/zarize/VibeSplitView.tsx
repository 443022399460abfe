/*
 * Lays out the chat area as one chat or as a tree of panes with draggable dividers. Split walks
 * the layout's tree: a number is the index of a pane in the split store, any other node is a row
 * or column whose parts are split again. The shares of a node lie in the store's `sizes` under its
 * place, which is the layout's name followed by child indexes such as `.0.1`. VibeSplitView
 * measures its own width and draws the active chat alone when there is too little room.
 */
import { tx } from '@lumivane/core/i18n';
import { Fragment, type KeyboardEvent, type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { PaneWaiting } from '../../kit/controls/index.ts';
import { followDrag } from '../../kit/drag/index.ts';
import { setActiveChat, useChatEnd, useChatStore, VIBE } from '../chat/index.ts';
import { collapsePane, paneOf } from '../pane-tabs/index.ts';
import { blankChat } from './actions.ts';
import { ChatHeader } from './pane/ChatHeader.tsx';
import { ChatEndPane } from './pane/lazy-messages.tsx';
import { VibeChatPane } from './pane/VibeChatPane.tsx';
import { LAYOUTS, MIN_SPLIT_WIDTH, type SplitNode } from './split/layouts.ts';
import { keepSplit, useVibeSplitStore } from './split/store.ts';

/**
 * Both are fractions of the whole split: a divider stops where a neighbour would fall below 0.2,
 * and an arrow key asks for a move of 0.03.
 */
const SMALLEST_SHARE = 0.2;
const KEY_STEP = 0.03;

function sharesOf(stored: unknown, count: number): number[] {
  // Stored shares count only if there is one for each part and each lies strictly between 0 and 1.
  // Otherwise the parts are equal, so three parts get 1/3 each.
  const fits = Array.isArray(stored) && stored.length === count && stored.every((share) => share > 0 && share < 1);
  return fits ? stored : Array.from({ length: count }, () => 1 / count);
}

/** The chat of a pane. In the focused one, the end of a chat that is on its way there goes before it. */
function Chat({ sessionKey, focused, splitOk }: { sessionKey: string; focused: boolean; splitOk: boolean }) {
  const end = useChatEnd(({ shown }) => (focused ? shown : undefined));
  if (end) return <ChatEndPane {...end} />;
  return (
    <VibeChatPane
      key={sessionKey}
      sessionKey={sessionKey}
      header={<ChatHeader sessionKey={sessionKey} splitOk={splitOk} />}
    />
  );
}

function Pane({ index }: { index: number }) {
  const key = useVibeSplitStore((split) => split.panes[index]);
  const focused = useVibeSplitStore((split) => split.focus === index);
  if (!key) return null;
  // Runs in the capture phase, before the handlers inside the chat, so pressing or tabbing into a
  // pane first makes its chat the active one.
  const take = () => !focused && setActiveChat(VIBE, key);
  return (
    <div className={focused ? 'vibe-cell focused' : 'vibe-cell'} onPointerDownCapture={take} onFocusCapture={take}>
      <Chat sessionKey={key} focused={focused} splitOk />
    </div>
  );
}

function Split({ node, place }: { node: SplitNode; place: string }) {
  // Read before the check for a pane, because hooks must run in the same order whatever kind of
  // node this is.
  const stored = useVibeSplitStore((split) => split.sizes[place]);
  if (typeof node === 'number') return <Pane index={node} />;
  const inRow = node.direction === 'row';
  const shares = sharesOf(stored, node.parts.length);
  // Undefined leads back to equal shares through sharesOf. The map is copied, so other places keep
  // their sizes.
  const resize = (next: number[] | undefined) =>
    useVibeSplitStore.setState(({ sizes }) => ({ sizes: { ...sizes, [place]: next } }));
  /** Gives the part before a divider this share; the part after it gives way. */
  const setShare = (before: number, wanted: number) => {
    // Only the two neighbours change and their sum stays. With 0.5 and 0.5 and 0.9 wanted, the
    // first gets min(0.8, 0.9) = 0.8 and the second 0.2.
    const both = shares[before]! + shares[before + 1]!;
    const share = Math.min(both - SMALLEST_SHARE, Math.max(SMALLEST_SHARE, wanted));
    resize(shares.with(before, share).with(before + 1, both - share));
  };
  const drag = (before: number, press: PointerEvent) => {
    press.preventDefault();
    if (press.button !== 0) return;
    // React clears currentTarget after the handler, so the element is kept for the moves that
    // follow.
    const divider = press.currentTarget;
    followDrag(press, {
      element: divider,
      move({ clientX, clientY }) {
        // The share is the way from the start of the part to the pointer, over the size of the
        // whole split: pointer at 500, part from 200, split 1000 wide gives 0.3. The part must
        // stay the divider's previous sibling in the DOM; the Fragment adds no element between
        // them.
        const whole = divider.parentElement!.getBoundingClientRect();
        const part = divider.previousElementSibling!.getBoundingClientRect();
        setShare(before, inRow ? (clientX - part.left) / whole.width : (clientY - part.top) / whole.height);
      },
      // `shares` is the list from the render in which the press happened, so cancelling restores
      // what stood before the first move.
      cancel: () => resize(shares),
    });
  };
  const step = (before: number, { key }: KeyboardEvent) => {
    // Left and up both shrink the part before the divider, whichever way the split runs. Other
    // keys look up undefined and do nothing.
    const direction = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[key];
    if (direction) setShare(before, shares[before]! + direction * KEY_STEP);
  };
  return (
    <div className={`vibe-split ${inRow ? 'across' : 'down'}`}>
      {node.parts.map((part, at) => (
        <Fragment key={at}>
          {at > 0 && (
            // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
            <div
              className="vibe-divider"
              role="separator"
              tabIndex={0}
              aria-label={tx('拖动调整大小')}
              aria-orientation={inRow ? 'vertical' : 'horizontal'}
              aria-valuenow={Math.round(shares[at - 1]! * 100)}
              onPointerDown={(event) => drag(at - 1, event)}
              onKeyDown={(event) => step(at - 1, event)}
              onDoubleClick={() => resize(undefined)}
            />
          )}
          <div className="vibe-part" style={{ flex: `${shares[at]} 1 0` }}>
            <Split node={part} place={`${place}.${at}`} />
          </div>
        </Fragment>
      ))}
    </div>
  );
}

/** The chat area: the open chat, or several where the layout asks for it and the room allows. */
export function VibeSplitView() {
  const area = useRef<HTMLDivElement>(null);
  // A first guess from the window, since the area has no element to measure before it is mounted.
  const [splitOk, setSplitOk] = useState(() => window.innerWidth >= MIN_SPLIT_WIDTH);
  const layout = useVibeSplitStore((split) => split.layout);
  const active = useChatStore((chats) => chats.active[VIBE]);
  useEffect(() => keepSplit(blankChat), []);
  useLayoutEffect(() => {
    const element = area.current!;
    const measure = () => setSplitOk(element.offsetWidth >= MIN_SPLIT_WIDTH);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    // Measuring at once in a layout effect corrects the guess before the browser paints.
    measure();
    return () => observer.disconnect();
  }, []);
  const before = useRef(active);
  // What stands beside a chat must not push the others away when the user only turns to that chat.
  useLayoutEffect(() => {
    // The first chat to become active is no turn. The ref is renewed on each run, so a later run
    // caused only by the layout or the width sees no change.
    const turned = before.current !== undefined && before.current !== active;
    before.current = active;
    const isSplit = layout !== 'one' && splitOk;
    // The width is read anew, because splitOk still holds the last measurement, and what stands
    // beside the new chat may have narrowed the area since.
    if (turned && active && isSplit && paneOf(active).open && area.current!.offsetWidth < MIN_SPLIT_WIDTH)
      collapsePane(active);
  }, [active, layout, splitOk]);
  return (
    <div ref={area} className="vibe-area">
      {!active ? (
        <PaneWaiting />
      ) : layout !== 'one' && splitOk ? (
        <Split node={LAYOUTS[layout].tree} place={layout} />
      ) : (
        <Chat sessionKey={active} focused splitOk={splitOk} />
      )}
    </div>
  );
}
