/*
 * Shows one step of a stepper node at a time, with its scene and caption, and moves between steps
 * by button, dot, arrow key, swipe or timer. The current position lives in the widget's values, so
 * `Player` holds just the playing state and asks for a step through `onStep`. Steps taken by the
 * user stop playback and are saved, while those of the timer are mostly just shown.
 */
import type { NodeOf, SpecNode } from '@lumivane/ai/widgets';
import { tx } from '@lumivane/core/i18n';
import { ChevronLeft, ChevronRight, Pause, Play } from 'lucide-react';
import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { MarkdownView } from '../../../text/markdown/index.ts';
import { watchNearViewport } from '../near-viewport.ts';
import { useWidget } from '../scope/context.ts';
import { fieldText } from '../scope/fields.ts';
import { positionIn, positionKey, type StepTarget } from '../scope/values.ts';

const SWIPE_PIXELS = 48;
/** What uses arrow keys or a sideways drag itself. */
const OWN_GESTURES = 'input, select, .gw-pointing, .gw-table, .gw-diagram';

interface PlayerProps {
  index: number;
  count: number;
  loop: boolean;
  interval?: number;
  onStep: (target: StepTarget, saved?: boolean) => void;
  children: ReactNode;
}

function Player({ index, count, loop, interval, onStep, children }: PlayerProps) {
  const ref = useRef<HTMLElement>(null);
  const touched = useRef<{ x: number; y: number }>(undefined);
  const [playing, setPlaying] = useState(false);
  const [inView, setInView] = useState(true);
  const atStart = !loop && index === 0;
  const atEnd = !loop && index === count - 1;
  // Reaching the last step ends playback however it was reached. Setting state during the render
  // makes React render again before anything is shown.
  if (playing && atEnd) setPlaying(false);

  // An effect event sees the newest index without restarting the timer at each step. Only the tick
  // that arrives at the end is saved: of 5 steps, the one from index 3 to 4. A loop has no end, so
  // its ticks are not saved.
  const advance = useEffectEvent(() => onStep('next', !loop && index === count - 2));
  // With a margin of 0, playback rests as soon as the stepper has scrolled out of sight.
  useEffect(() => (playing ? watchNearViewport(ref.current!, setInView, 0) : undefined), [playing]);
  useEffect(() => {
    if (!playing || !inView) return;
    const timer = setInterval(advance, interval);
    return () => clearInterval(timer);
  }, [playing, inView, interval]);

  const go = (target: StepTarget) => {
    setPlaying(false);
    onStep(target);
  };
  const togglePlaying = () => {
    // Pausing steps to the index already shown, which saves the position that the timer left
    // unsaved.
    if (playing) return go(index);
    // Playing from the end starts over. Without going back first, the check during the render
    // would stop playback immediately.
    if (atEnd) onStep(0);
    setPlaying(true);
  };
  // The nearest element that handles gestures must be this very section. A slider in the scene or
  // a nested stepper is found first and keeps its own events.
  const isMine = ({ target }: KeyboardEvent | PointerEvent) =>
    (target as Element).closest(`${OWN_GESTURES}, .gw-stepper`) === ref.current;
  const onKeyDown = (event: KeyboardEvent) => {
    if (!/^Arrow(?:Left|Right)$/.test(event.key) || event.altKey || event.metaKey || !isMine(event)) return;
    event.preventDefault();
    event.stopPropagation();
    go(event.key === 'ArrowLeft' ? 'prev' : 'next');
  };
  const onPointerDown = (event: PointerEvent) => {
    touched.current =
      event.pointerType === 'touch' && isMine(event) ? { x: event.clientX, y: event.clientY } : undefined;
  };
  const onPointerUp = ({ clientX, clientY }: PointerEvent) => {
    // Without a touch that began here, the start defaults to the end point, so the distance is 0
    // and nothing happens.
    const { x = clientX, y = clientY } = touched.current ?? {};
    // A swipe must pass 48 pixels and be more sideways than vertical: 60 across and 70 down is
    // left to scrolling. Moving left goes forward.
    if (Math.abs(clientX - x) > Math.max(SWIPE_PIXELS, Math.abs(clientY - y))) go(clientX < x ? 'next' : 'prev');
  };

  // The tabIndex of -1 keeps the section out of the tab order but lets a click in it take focus,
  // so that arrow keys arrive here.
  return (
    <section ref={ref} className="gw-stepper" tabIndex={-1} {...{ onKeyDown, onPointerDown, onPointerUp }}>
      {children}
      <div className="gw-steps">
        {interval !== undefined && (
          <IconButton label={playing ? tx('暂停') : tx('播放')} onClick={togglePlaying}>
            {playing ? <Pause size={15} /> : <Play size={15} />}
          </IconButton>
        )}
        <IconButton label={tx('上一步')} aria-disabled={atStart} onClick={() => go('prev')}>
          <ChevronLeft size={17} />
        </IconButton>
        <div className="gw-dots">
          {Array.from({ length: count }, (_, step) => (
            <button
              key={step}
              type="button"
              tabIndex={-1}
              aria-label={tx('第 {n} 步', { n: step + 1 })}
              aria-current={step === index}
              onClick={() => go(step)}
            />
          ))}
        </div>
        <span className="gw-label">{`${index + 1} / ${count}`}</span>
        <IconButton label={tx('下一步')} aria-disabled={atEnd} onClick={() => go('next')}>
          <ChevronRight size={17} />
        </IconButton>
      </div>
    </section>
  );
}

interface StepperProps {
  node: NodeOf<'stepper'>;
  path: string;
  draw: (scene: SpecNode, path: string) => ReactNode;
}

/**
 * A scene is either written into the step or named from `scenes`. A named one has a path without
 * the step's index, so steps that share it also share what is kept under that path.
 */
export function Stepper({ node, path, draw }: StepperProps) {
  const widget = useWidget();
  const { steps, scenes, autoplay, loop = false } = node;
  const index = positionIn(widget.vals, positionKey(node, path), steps.length);
  const { scene, caption } = steps[index]!;
  return (
    <Player
      {...{ index, loop }}
      count={steps.length}
      interval={autoplay}
      onStep={(target, saved) => widget.step(target, path, saved)}
    >
      {scene &&
        ('type' in scene
          ? draw(scene, `${path}.steps[${index}].scene`)
          : draw(scenes![scene.ref]!, `${path}.scenes.${scene.ref}`))}
      <div className="gw-caption" aria-live="polite">
        <MarkdownView chat text={fieldText(widget, caption, 'md')} />
      </div>
    </Player>
  );
}
