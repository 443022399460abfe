/*
 * Shows a message with buttons in a dialog page and gives the index of the pressed one.
 * `showMessagePage` fills in the defaults, and `ask` builds the page from them and reports through
 * `done`.
 */
import { getAppName } from '../application/index.ts';
import type { AppWindow, MessageDialog } from '../types.ts';
import { type DialogScript, showDialogPage } from './window.ts';

/** Runs in the page. */
const ask: DialogScript = ({ message, detail, buttons, preferred, cancel }, call) => {
  const main = document.createElement('main');
  const heading = document.createElement('h1');
  heading.textContent = message;
  const text = document.createElement('p');
  text.textContent = detail ?? '';
  main.append(heading, text);
  const footer = document.createElement('footer');
  buttons.forEach((label: string, index: number) => {
    const button = document.createElement('button');
    button.textContent = label;
    if (index === preferred) button.className = 'main';
    button.onclick = () => call('done', index);
    // Prepending reverses the order: buttons 0, 1, 2 stand as 2, 1, 0, with the first at the right
    // edge.
    footer.prepend(button);
    // The button is not in the document yet and could not take the focus, so this waits until it
    // is.
    if (index === preferred) setTimeout(() => button.focus());
  });
  document.body.append(main, footer);
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') call('done', cancel);
  });
};

export function showMessagePage(window: AppWindow | null, options: MessageDialog): Promise<number> {
  // Escape and closing the window count as the last button unless `cancel` is given.
  const { buttons, preferred = 0, cancel = buttons.length - 1 } = options;
  return showDialogPage(window, {
    title: getAppName(),
    width: 460,
    height: options.detail ? 230 : 170,
    script: ask,
    given: { ...options, preferred, cancel },
    answers: {},
    cancelled: cancel,
  });
}
