import { tx } from '@lumivane/core/i18n';
import { useShallow } from 'zustand/react/shallow';
import { useNarrow } from '../../kit/appearance/index.ts';
import { Segments } from '../../kit/controls/index.ts';
import { useAppStore } from './app-store.ts';
import { availableModes, switchMode } from './modes.ts';

/** One button per mode; nothing while there is only one, nor on a phone, which has a bar of its own for them. */
export function ModeSwitch({ iconsOnly }: { iconsOnly: boolean }) {
  const modes = useAppStore(useShallow(availableModes));
  const mode = useAppStore((app) => app.mode);
  const onPhone = useAppStore((app) => app.platform?.shell === 'mobile');
  const narrow = useNarrow();
  if (modes.length < 2 || onPhone) return null;
  return (
    <Segments
      className="mode-switch"
      label={tx('模式')}
      value={mode}
      options={modes.map(({ id, label, icon: ModeIcon }) => ({
        value: id,
        label: label(),
        ...((narrow || iconsOnly) && { icon: <ModeIcon size={16} aria-hidden /> }),
      }))}
      onChange={switchMode}
    />
  );
}
