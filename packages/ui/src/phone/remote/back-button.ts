import { goHistory } from '../../frame/history/index.ts';
import { closeTopLayer } from '../../kit/controls/index.ts';

/**
 * Lets the browser's Back go back in the interface: it closes what lies on top, then leads to the last place, and leaves
 * the page only from the first one.
 */
export function followBackButton(): () => void {
  const stay = () => history.pushState(null, '');
  const back = () => {
    if (closeTopLayer() || goHistory(-1)) stay();
    else history.back();
  };
  stay();
  addEventListener('popstate', back);
  return () => removeEventListener('popstate', back);
}
