/*
 * Switches between the phone and the computer, both in the phone app itself and in a page that has
 * `phoneNav`. With `phoneNav` the choice is handed to it; otherwise it is stored in `zarizePlace`.
 */
import './where-switch.css';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { zarizePlace } from './connection.ts';

/** Whether Zarize works on this phone or on the paired computer. */
export function WhereSwitch({ onConnection }: { onConnection?: () => void }) {
  const linux = useAppStore((app) => app.platform?.linux);
  const phoneNav = useAppStore((app) => app.platform?.viaRemote?.phoneNav);
  const place = zarizePlace.use();
  if (!linux && !phoneNav) return null;
  // Having `phoneNav` counts as being on the computer, whatever place is stored here.
  const onComputer = phoneNav !== undefined || place === 'computer';
  const toLocal = () => (phoneNav ? phoneNav.select('local') : zarizePlace.set('local'));
  const toComputer = () => {
    // The order matters: `phoneNav` comes before the parent's handler, and the stored place
    // changes only when neither is given.
    if (phoneNav) phoneNav.select('connection');
    else if (onConnection) onConnection();
    else zarizePlace.set('computer');
  };
  return (
    <div className="where-switch">
      <button type="button" aria-pressed={!onComputer} disabled={phoneNav?.local === false} onClick={toLocal}>
        {tx('本机')}
      </button>
      <button type="button" aria-pressed={onComputer} onClick={toComputer}>
        {tx('电脑')}
      </button>
    </div>
  );
}
