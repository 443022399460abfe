/*
 * Runs a page of HTML in a frame, which is started once the widget comes near the viewport. While
 * the HTML is still partial the frame shows previews, and the finished page then gets a frame of
 * its own. What the page reports goes to the owner in merged form, whereas links, and messages
 * without a fresh click behind them, first wait for the user's answer. A lost frame is replaced,
 * and a stuck or intrusive one stays stopped until the user runs it again.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useEffectEvent, useLayoutEffect, useReducer, useRef, useState } from 'react';
import { watchNearViewport } from '../near-viewport.ts';
import { WidgetFailure, WidgetLoading } from '../notices.tsx';
import type { WidgetProps } from '../props.ts';
import { ACTIVATION_MS } from './focus.ts';
import { type Frame, startFrame } from './frame.ts';
import { frameHeight } from './messages.ts';

const FIRST_HEIGHT = 160;
const MOST_ERRORS_SHOWN = 3;
const DOUBLE_CLICK_MS = 800;
/** Each report redraws the chat, and a page may save its state at every frame of an animation. */
const REPORT_MS = 250;

type Report = Parameters<WidgetProps['onReport']>[0];

/** Passes a report on at once, and merges those that follow it closely. */
function throttled(send: (report: Report) => void) {
  let held: Report | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  function flush(): void {
    const report = held;
    held = undefined;
    clearTimeout(timer);
    // Armed only after something was sent. A quiet interval thus ends in an empty flush that
    // clears the timer, and the next report goes out at once.
    timer = report && setTimeout(flush, REPORT_MS);
    if (report) send(report);
  }
  function add(report: Report): void {
    // Fields merge and the later value wins: { h: 200 }, { state }, { h: 240 } become one report
    // with the state and 240.
    held = { ...held, ...report };
    if (!timer) flush();
  }
  return { add, flush };
}

export default function PageWidget({ record, onReport, onPrompt }: WidgetProps) {
  const { html = '', partial, title, fallback, loading } = record;
  const host = useRef<HTMLDivElement>(null);
  const frame = useRef<Frame>(undefined);
  const sentAt = useRef(Number.NEGATIVE_INFINITY);
  const [near, setNear] = useState(false);
  const [phase, setPhase] = useState<'idle' | 'running' | 'stuck' | 'intrusive'>('idle');
  const [lost, countLost] = useReducer((count: number) => count + 1, 0);
  const [ready, setReady] = useState(false);
  const [height, setHeight] = useState(frameHeight(Number(record.h) || FIRST_HEIGHT));
  const [errors, setErrors] = useState<string[]>([]);
  const [question, setQuestion] = useState<string>();
  const [link, setLink] = useState<string>();
  if (near && phase === 'idle') setPhase('running');

  // Effect events read the latest props without being dependencies, so a new callback or saved
  // state does not restart the page.
  const savedState = useEffectEvent(() => record.state);
  const report = useEffectEvent(onReport);
  // After a message sent at 0 ms, one at 500 ms is dropped, one at 3000 ms becomes a question even
  // if clicked, and a clicked one at 6000 ms is sent.
  const prompt = useEffectEvent((text: string, clicked: boolean) => {
    const sinceLast = performance.now() - sentAt.current;
    if (sinceLast < DOUBLE_CLICK_MS) return;
    // One click is good for one message. And the text that is being read must not change under the button.
    if (!clicked || sinceLast < ACTIVATION_MS) return setQuestion((asked) => asked ?? text);
    sentAt.current = performance.now();
    onPrompt(text);
  });

  // Stays undefined while the HTML grows, so the effect that starts the frame does not run again
  // for each new piece.
  const page = partial ? undefined : html;
  const start = useEffectEvent((finished: string | undefined, keep: (report: Report) => void) =>
    startFrame(host.current!, {
      title,
      html: finished,
      savedState,
      onReady: () => setReady(true),
      onHeight(h) {
        setHeight(h);
        // The height of a preview is applied here but not passed on to the owner.
        if (finished !== undefined) keep({ h });
      },
      onState: (state) => keep({ state }),
      onPrompt: prompt,
      onLink: (url) => setLink((asked) => asked ?? url),
      onError: (message) =>
        setErrors((known) =>
          known.length >= MOST_ERRORS_SHOWN || known.includes(message) ? known : [...known, message],
        ),
      onEnd(reason) {
        // The phase remains 'running' after a loss, so only the counter makes the effect start a
        // new frame.
        if (reason === 'lost') countLost();
        else setPhase(reason === 'evicted' ? 'idle' : reason);
      },
    }),
  );

  // Watches the wrapper, since the host is hidden while the widget is stopped.
  useLayoutEffect(() => watchNearViewport(host.current!.parentElement!, setNear), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: after a lost frame the page starts in another one
  useEffect(() => {
    if (phase !== 'running') return;
    const reports = throttled(report);
    const started = start(page, reports.add);
    frame.current = started;
    return () => {
      started.dispose();
      // Comes after dispose, when the frame can add nothing more, and sends what is held without
      // waiting for the timer.
      reports.flush();
      frame.current = undefined;
      setReady(false);
      setErrors([]);
    };
  }, [phase, page, lost]);
  // Runs after every render, because a new frame takes itself for visible until told otherwise. An
  // unchanged value is ignored there.
  useEffect(() => {
    frame.current?.setVisible(near);
  });
  // Must follow the effect that sets the frame. A preview that comes before the frame is ready is
  // kept there and posted later.
  useEffect(() => {
    if (partial && phase === 'running') frame.current?.showPreview(html);
  }, [partial, phase, html]);

  const stopped = phase === 'stuck' || phase === 'intrusive';
  const answer = (send: boolean) => {
    if (send) onPrompt(question!);
    setQuestion(undefined);
  };

  return (
    <div className="gw-page" data-ready={ready}>
      <div ref={host} className="gw-frame" style={{ height }} hidden={stopped} />
      {phase === 'running' && !ready && <WidgetLoading lines={partial ? loading : undefined} minHeight={height} />}
      {stopped && (
        <WidgetFailure
          reason={phase === 'stuck' ? tx('有组件没有响应，已停止运行') : tx('组件反复抢走键盘输入，已停止运行')}
          fallback={fallback}
        >
          <button type="button" className="btn s" onClick={() => setPhase('idle')}>
            {tx('重新运行')}
          </button>
        </WidgetFailure>
      )}
      {errors.length > 0 && (
        <div className="gw-errors" role="status">
          <b>{tx('组件运行出错')}</b>
          <pre>{errors.join('\n')}</pre>
        </div>
      )}
      {question !== undefined && (
        <div className="gw-question" role="alert">
          <b>{tx('组件想以你的名义发送这条消息')}</b>
          <p>{question}</p>
          <button type="button" className="btn s p" onClick={() => answer(true)}>
            {tx('发送')}
          </button>
          <button type="button" className="btn s" onClick={() => answer(false)}>
            {tx('不发送')}
          </button>
        </div>
      )}
      {link && (
        <div className="gw-question" role="alert">
          <b>{tx('打开组件里的这个链接？')}</b>
          <p>{link}</p>
          <a className="btn s p" href={link} target="_blank" rel="noreferrer" onClick={() => setLink(undefined)}>
            {tx('打开')}
          </a>
          <button type="button" className="btn s" onClick={() => setLink(undefined)}>
            {tx('取消')}
          </button>
        </div>
      )}
    </div>
  );
}
