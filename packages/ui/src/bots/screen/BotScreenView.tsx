/*
 * Lays one bot's screen over the page as a modal dialog, with its picture, the task that was asked
 * for and the buttons to take it over. The bot comes from `useScreenView` and its entry from the
 * bots store; without an entry nothing shows. While the screen is held here, `Hands` turns pointer
 * and key input into events through `eventOf` and passes them to `typeOnScreen`, and `TypingBox`
 * offers a second way to type. The dialog is keyed by the bot's id, so another bot starts with
 * fresh state.
 */
import type { BotListEntry, InputEvent } from '@lumivane/core/bots';
import type { GuestInput } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { ExactText } from '../../agents/thread/index.ts';
import { forwardInput } from '../../browser/guest/index.ts';
import { useMayDo } from '../../frame/app/index.ts';
import { IconButton, useFocusInside, useLayer } from '../../kit/controls/index.ts';
import { BotAvatar } from '../list/index.ts';
import { isAwake, isHeldHere, newestFrame, tryBots, useBotsStore } from '../store/index.ts';
import { closeScreenView, useScreenView } from '../watching.ts';
import { ScreenActions } from './ScreenActions.tsx';
import { ScreenCanvas, ScreenVeil } from './ScreenCanvas.tsx';
import { TypingBox, typeOnScreen } from './TypingBox.tsx';
import './screen.css';

const WISH = { fps: 30, maxWidth: 1280, quality: 75 };

/** The screen knows places by fractions of its size, and has no use for what an input method only shows. */
function eventOf(input: GuestInput, { clientWidth, clientHeight }: HTMLElement): InputEvent | undefined {
  if ('mouse' in input) {
    // In a view of 800 by 400 pixels, a pointer at 200, 100 becomes 0.25, 0.25. The other fields
    // of the mouse event pass unchanged.
    const { x, y, ...mouse } = input.mouse;
    return { t: 'mouse', ...mouse, x: x / clientWidth, y: y / clientHeight };
  }
  if ('key' in input) return { t: 'key', ...input.key };
  // Input that is neither a paste nor text ends as an empty string here and so yields no event, as
  // does an empty paste.
  const text = 'paste' in input ? input.paste.text : 'text' in input ? input.text : '';
  return text ? { t: 'text', text } : undefined;
}

const nextFrame = () => new Promise<void>((done) => requestAnimationFrame(() => done()));

/** The pointer and the keyboard of whoever holds the screen. */
function Hands({ botId }: { botId: string }) {
  const view = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    // Shared with `forwardInput`, and read in the handler below to place the text field.
    const pointer = new DOMPoint();
    const stop = forwardInput(
      {
        async input(input) {
          const event = eventOf(input, view.current!);
          if (event) typeOnScreen(botId, event);
          // The text field goes along with the pointer, since input methods open their windows
          // next to the focused field.
          if (event?.t === 'mouse') field.current?.style.setProperty('translate', `${pointer.x}px ${pointer.y}px`);
          // The promise settles with the next animation frame, so a caller that awaits it hands
          // over at most one input per frame.
          await nextFrame();
        },
      },
      view.current!,
      field.current!,
      pointer,
    );
    // Keys reach the screen through this field, so it takes the focus at once, without scrolling
    // the page to it.
    field.current!.focus({ preventScroll: true });
    return stop;
  }, [botId]);
  return (
    <>
      <div ref={view} className="screen-hands" />
      <textarea ref={field} className="screen-keys" aria-label={tx('屏幕')} autoComplete="off" spellCheck={false} />
    </>
  );
}

function OpenView({ entry }: { entry: BotListEntry }) {
  const { id, name, avatar } = entry.bot;
  const box = useRef<HTMLDivElement>(null);
  const state = useBotsStore(({ screens }) => screens[id]);
  const isHeld = useBotsStore((bots) => isHeldHere(bots, bots.screens[id]));
  // Gives a plain string, so the view renders again only when the text changes. The kind is tested
  // a second time for the type checker, because `find` doesn't narrow what it returns.
  const task = useBotsStore(({ pending }) => {
    const asked = pending.find(({ botId, card }) => botId === id && card.kind === 'computer')?.card;
    return asked?.kind === 'computer' ? asked.task : '';
  });
  const mayWake = useMayDo('operate');
  // A frame that is already known counts as drawn from the start. That matters while the bot has
  // no screen state: the veil then leaves the picture uncovered.
  const [isDrawn, setDrawn] = useState(() => newestFrame(id) !== undefined);
  useLayer(box, true, closeScreenView);
  useFocusInside(box);
  const tab = state?.tabs.find((one) => one.id === state.active);
  // A missing state or holder counts as the bot itself. Only a holder that is neither the bot nor
  // this place makes it elsewhere.
  const isElsewhere = !isHeld && (state?.holder ?? 'bot') !== 'bot';
  const title = tx('{name}的屏幕', { name });
  return createPortal(
    <div ref={box} className="screen-view" role="dialog" aria-modal="true" aria-label={title} tabIndex={-1}>
      <header>
        <BotAvatar avatar={avatar} size={22} />
        <div className="screen-where">
          <b>{title}</b>
          <small title={tab?.url}>{tab?.url && (tab.title || tab.url)}</small>
        </div>
        {isHeld && <span className="chat-tag">{tx('你在操作')}</span>}
        {isElsewhere && <span className="chat-tag">{tx('在别处操作')}</span>}
        <ScreenActions entry={entry} onTaken={() => {}} onFinished={closeScreenView} />
        <IconButton label={tx('关闭')} onClick={closeScreenView}>
          <X size={18} aria-hidden />
        </IconButton>
      </header>
      {task && (
        <p className="screen-task">
          <ExactText text={task} prose />
        </p>
      )}
      <div className="screen-room">
        <div className={isHeld ? 'screen-picture held' : 'screen-picture'}>
          <ScreenCanvas botId={id} wish={WISH} onDrawn={() => setDrawn(true)} />
          {isHeld && <Hands botId={id} />}
          {isAwake(state) || !mayWake ? (
            <ScreenVeil state={state} drawn={isDrawn} />
          ) : (
            <button type="button" className="screen-wake" onClick={() => void tryBots('screen.wake', { botId: id })}>
              <ScreenVeil state={state} drawn={isDrawn} />
              {state?.status !== 'error' && <b>{tx('唤醒')}</b>}
            </button>
          )}
        </div>
      </div>
      {isHeld && <TypingBox botId={id} />}
    </div>,
    document.body,
  );
}

/** Shows one bot's screen as large as the window. Whoever has taken it over works in it. */
export function BotScreenView() {
  const bot = useScreenView((view) => view.bot);
  const entry = useBotsStore(({ bots }) => bots[bot ?? '']);
  return entry ? <OpenView key={entry.bot.id} entry={entry} /> : null;
}
