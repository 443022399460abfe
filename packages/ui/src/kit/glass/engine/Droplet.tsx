/*
 * Shows a button in a drop of glass that rises and sinks on a spring. With the full lens, the
 * spring's place between 0 and 1 is rounded to a step, and that one step picks both the filter and
 * the button's height, so glass and button move together. Otherwise the plain content comes and
 * goes at once.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { DROP, DROP_STEPS, dropletFilter, dropletY, isDarkScheme } from '../lens/index.ts';
import { clamp, onSpringFrame, Spring } from '../motion/index.ts';
import { isFullLens, useLevel } from './level.ts';

export interface DropletProps {
  shown: boolean;
  label: string;
  onClick?(): void;
  children: ReactNode;
  plain: ReactNode;
}

const LAST = DROP_STEPS - 1;

function Drop({ shown, label, onClick, children }: DropletProps) {
  const [rise] = useState(() => new Spring(0, [0.45, 1], 0.02));
  const [step, setStep] = useState(0);
  const isDark = useLevel(isDarkScheme);
  useEffect(() => {
    if (rise.g !== Number(shown)) rise.to(Number(shown));
    // Frames that round to the same step leave the state as it is.
    return onSpringFrame(() => setStep(Math.round(clamp(rise.x) * LAST)));
  }, [rise, shown]);
  // A hidden drop stays until it has sunk back to step 0.
  if (!shown && step === 0) return null;

  return (
    <div className="lg-drop" style={{ backdropFilter: dropletFilter(step, isDark) }}>
      <button
        type="button"
        className="lg-drop-btn"
        aria-label={label}
        title={label}
        inert={!shown}
        style={{ top: dropletY(step) - DROP.radius, opacity: clamp((step / LAST) * 3 - 2) }}
        onMouseDown={(event) => event.preventDefault()}
        onClick={onClick}
      >
        {children}
      </button>
    </div>
  );
}

export function Droplet(props: DropletProps): ReactNode {
  return useLevel(isFullLens) ? <Drop {...props} /> : props.shown && props.plain;
}
