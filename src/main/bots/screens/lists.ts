import type { Guest } from '@lumivane/runtime/guests';

/** Has the page itself draw its drop-down lists: the browser's own are windows, which no picture shows. */
const script = (isOn: boolean) => `(() => {
  function dress(window) {
    const { document } = window;
    if (!window.drawnLists) {
      window.drawnLists = new window.CSSStyleSheet();
      window.drawnLists.replaceSync('select:not([multiple], [size]), ::picker(select) { appearance: base-select !important }');
      document.adoptedStyleSheets = [...document.adoptedStyleSheets, window.drawnLists];
    }
    window.drawnLists.disabled = ${!isOn};
    for (const frame of document.querySelectorAll('iframe')) if (frame.contentDocument) dress(frame.contentWindow);
  }
  dress(window);
})()`;

export const drawLists = (guest: Guest, isOn: boolean): void =>
  void guest.evaluate(script(isOn), { world: 'lists' }).catch(() => {});
