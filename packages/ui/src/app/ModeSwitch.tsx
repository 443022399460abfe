/*
 * Shows the available modes as segments and passes the chosen one to `switchMode`.
 */
import { tx } from '@lumivane/core/i18n';
import { useShallow } from 'zustand/react/shallow';
import { useNarrow } from '../appearance/index.ts';
import { Segments } from '../controls/index.ts';
import { useAppStore } from './app-store.ts';
import { availableModes, switchMode } from './modes.ts';

/** One button per mode; nothing while there is only one. */
export function ModeSwitch() {
  // `useShallow` compares the list entry by entry, so a new array with the same modes causes no
  // render.
  const modes = useAppStore(useShallow(availableModes));
  const mode = useAppStore((app) => app.mode);
  // Icons are added to the options only in the narrow layout.
  const narrow = useNarrow();
  if (modes.length < 2) return null;
  return (
    <Segments
      className="mode-switch"
      label={tx('模式')}
      value={mode}
      options={modes.map(({ id, label, icon: ModeIcon }) => ({
        value: id,
        label: label(),
        ...(narrow && { icon: <ModeIcon size={16} aria-hidden /> }),
      }))}
      onChange={switchMode}
    />
  );
}
