/*
 * Sets the page's language on loading, then shows a notice if a language other than Chinese has no
 * texts.
 */
import { getLang, tx } from '@lumivane/core/i18n';
import { startPageLanguage } from '@lumivane/ui/kit/platform';

/** Without its texts the interface works, but speaks Chinese. */
function tellMissingTexts(): void {
  const notice = document.createElement('div');
  notice.setAttribute('role', 'alert');
  notice.style.cssText =
    'position: fixed; inset: auto 16px 16px auto; z-index: 9999; padding: 12px 16px; border-radius: 10px; ' +
    'font: 14px/1.6 system-ui; color: light-dark(#222, #eee); background: light-dark(#fff, #333); ' +
    'box-shadow: 0 2px 16px #0005';
  // Assigning a string to `style` works because the browser passes it on to `cssText`.
  const button = (label: string, act: () => void) =>
    Object.assign(document.createElement('button'), { textContent: label, onclick: act, style: 'margin-left: 12px' });
  notice.append('The English texts could not be loaded.');
  notice.append(
    button('Reload', () => location.reload()),
    button('Close', () => notice.remove()),
  );
  document.body.append(notice);
}

startPageLanguage();
// `tx` gives back its Chinese key when it has no translation, so an unchanged word reveals the
// missing texts.
if (getLang() !== 'zh' && tx('重试') === '重试') tellMissingTexts();
