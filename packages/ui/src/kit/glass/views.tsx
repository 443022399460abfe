import type { ReactNode } from 'react';
import type { DropletProps } from './engine/index.ts';
import { useGlass } from './follow.ts';

/** Rings its parent with circling lights while something is running. */
export function RunningBorder({ on }: { on: boolean }): ReactNode {
  const glass = useGlass();
  return glass && <glass.RunningBorder on={on} />;
}

export function GlassClaritySlider(): ReactNode {
  const glass = useGlass();
  return glass && <glass.GlassClaritySlider />;
}

/** A round button that rises like a drop from the bottom edge of its parent; `plain` where there is no such glass. */
export function Droplet(props: DropletProps): ReactNode {
  const glass = useGlass();
  return glass ? <glass.Droplet {...props} /> : props.shown && props.plain;
}
