/*
 * Draws two sliders for a level in dB, an upright one and a lying one, over the same curve between
 * decibels and a position from 0 to 1. Keys go through the shared slider properties to
 * `handle.set`; a pointer goes through `useDragValue`, which starts, moves and ends the same
 * handle. Both begin at the level set by hand when there is one, while the picture and the spoken
 * text show the level in force.
 */
import type { CSSProperties, KeyboardEvent } from 'react';
import { inForceText } from '../../automation/model/index.ts';
import { dbOfPosition, formatDb, keyStep, LEVEL, positionOfDb, steppedDb } from './levels.ts';
import { useDragValue } from './use-drag-value.ts';
import type { ValueHandle } from './value-handle.ts';

interface LevelProps {
  value: number;
  /** The one set by hand, while another is in force. */
  own?: number;
  handle: ValueHandle;
  disabled?: boolean;
  label: string;
}

/**
 * Taken off the element's height to get the way of a drag: a fader 200 px high has 182 px for the
 * whole curve.
 */
const CAP_PX = 18;
/**
 * Half of the tenth that `formatDb` shows. With −6 in force and −6.04 set by hand, no second mark
 * is drawn.
 */
const SHOWN_APART_DB = 0.05;

/** What the keys do, and what is said of a level. */
function levelSlider({ value, own, handle, disabled, label }: LevelProps, orientation: 'vertical' | 'horizontal') {
  return {
    role: 'slider',
    'aria-orientation': orientation,
    tabIndex: disabled ? undefined : 0,
    'aria-label': label,
    'aria-valuemin': LEVEL.min,
    'aria-valuemax': LEVEL.max,
    'aria-valuenow': Math.round(value * 10) / 10,
    'aria-valuetext': inForceText(`${formatDb(value)} dB`, own === undefined ? undefined : `${formatDb(own)} dB`),
    'aria-disabled': disabled,
    onKeyDown(event: KeyboardEvent) {
      const step = keyStep(event, { small: 0.1, large: 0.5 });
      // Returns before the event is stopped, so other keys, and keys on a disabled slider, still
      // reach the handlers further up.
      if (step === 0 || disabled) return;
      event.preventDefault();
      event.stopPropagation();
      // Steps from the level set by hand: with −10 set and −3 in force, one small step up gives
      // −9.9, not −2.9. The `false` takes the rest of a mixer group along.
      handle.set(steppedDb(own ?? value, step), false);
    },
  } as const;
}

/** The level of a strip. */
export function Fader(props: LevelProps) {
  const { value, own, handle, disabled } = props;
  const drag = useDragValue({
    value: own ?? value,
    toPosition: positionOfDb,
    fromPosition: dbOfPosition,
    travel: (element) => (element.clientHeight || 120) - CAP_PX,
    axis: 'y',
    reset: 0,
    handle,
    disabled,
  });
  const slider = levelSlider(props, 'vertical');
  const apart = own !== undefined && Math.abs(own - value) > SHOWN_APART_DB;
  return (
    <div
      {...slider}
      {...drag}
      className={`mu-mx-fader${disabled ? ' off' : ''}${own === undefined ? '' : ' auto'}`}
      title={slider['aria-valuetext']}
      style={{ '--p': positionOfDb(value) } as CSSProperties}
    >
      <i className="mu-mx-slot" />
      {apart && <i className="mu-mx-own" style={{ '--p': positionOfDb(own) } as CSSProperties} />}
      <i className="mu-mx-cap" />
    </div>
  );
}

/** How much of a strip goes to a bus. */
export function SendLevel(props: LevelProps) {
  const { value, own, handle, disabled, label } = props;
  const drag = useDragValue({
    value: own ?? value,
    toPosition: positionOfDb,
    fromPosition: dbOfPosition,
    // Half as long again as the element, for finer control on a narrow one: 40 px of width give 60
    // px of way.
    travel: (element) => (element.clientWidth || 40) * 1.5,
    axis: 'x',
    reset: 0,
    handle,
    disabled,
  });
  const slider = levelSlider(props, 'horizontal');
  return (
    <div
      {...slider}
      {...drag}
      className={`mu-mx-sendlv${disabled ? ' off' : ''}${own === undefined ? '' : ' auto'}`}
      title={`${label} ${slider['aria-valuetext']}`}
      style={{ '--p': positionOfDb(value) } as CSSProperties}
    >
      <span>{formatDb(value)}</span>
    </div>
  );
}
