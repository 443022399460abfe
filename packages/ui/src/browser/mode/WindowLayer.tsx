/*
 * Collects the guest windows that the platform's extensions bridge announces and passes them to a
 * lazily imported component, which drops them by guest number through `onGone`.
 */
import type { GuestWindow } from '@lumivane/core/channels';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

const GuestWindows = lazy(async () => ({ default: (await import('../windows/index.ts')).GuestWindows }));

/** Always mounted, so it loads nothing until a page wants a window. */
export function WindowLayer() {
  const bridge = useAppStore((app) => app.platform?.extensions);
  const [windows, setWindows] = useState<GuestWindow[]>([]);
  // What `onWindow` returns becomes the effect's cleanup; without a bridge there is none.
  useEffect(() => bridge?.onWindow((added) => setWindows((open) => [...open, added])), [bridge]);
  const remove = (guest: number) => setWindows((open) => open.filter((each) => each.guest !== guest));
  return windows.length > 0 && <GuestWindows windows={windows} onGone={remove} />;
}
