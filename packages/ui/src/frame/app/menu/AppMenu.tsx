/*
 * Draws the button that opens the application's menu, and holds whether the about panel shows. The
 * button gets a function that builds the items, and that function carries the setter through which
 * a menu entry opens the panel.
 */
import { tx } from '@lumivane/core/i18n';
import { Menu } from 'lucide-react';
import { useState } from 'react';
import { MenuButton } from '../../../kit/controls/index.ts';
import { bindingOf, formatShortcut } from '../../../kit/shortcuts/index.ts';
import { AboutDialog } from './AboutDialog.tsx';
import { menuItems } from './items.ts';

/** The application's menu, for the browser owns the one that the system shows. */
export function AppMenu() {
  const keys = formatShortcut(bindingOf('menu'));
  const [about, setAbout] = useState(false);
  // The `menu` shortcut in the global keys finds this button by its class `tb-menu` and clicks it.
  return (
    <>
      <MenuButton
        className="tb-menu"
        keepsFocus
        label={keys ? tx('菜单（{keys}）', { keys }) : tx('菜单')}
        items={() => menuItems(() => setAbout(true))}
      >
        <Menu size={16} aria-hidden />
      </MenuButton>
      {about && <AboutDialog onClose={() => setAbout(false)} />}
    </>
  );
}
