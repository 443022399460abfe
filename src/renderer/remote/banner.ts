import { tx } from '@lumivane/core/i18n';

let line: HTMLElement | undefined;

function addLine(): HTMLElement {
  const added = document.createElement('div');
  added.className = 'remote-banner';
  added.setAttribute('role', 'status');
  document.documentElement.append(added);
  return added;
}

/** One line about the connection, below the page. */
export function showBanner(text?: string): void {
  if (!text) {
    line?.remove();
    line = undefined;
    return;
  }
  line ??= addLine();
  line.textContent = text;
}

/** A line of its own that stays until the user has read it. */
export function showNotice(text: string): void {
  const notice = addLine();
  const close = document.createElement('button');
  close.type = 'button';
  close.className = 'remote-close';
  close.textContent = tx('知道了');
  close.onclick = () => notice.remove();
  notice.append(text, close);
}
