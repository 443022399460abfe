/**
 * Runs unseen in every frame, and tells the view what a window of the page's own would show by itself: pointer shape,
 * caret, context menu, drop-down lists and, where the page is no docked window, pickers. Only what a person really does
 * counts.
 */
export const viewScript = (canDock: boolean): string => `(() => {
  const say = (news) => post(JSON.stringify(news));
  const touch = (event) => {
    if (!event.isTrusted) return;
    for (const type of ['pointerdown', 'keydown']) removeEventListener(type, touch, true);
    say({ touched: true });
  };
  for (const type of ['pointerdown', 'keydown']) addEventListener(type, touch, true);
  /** Asks the document as the browser does when it closes a page. */
  globalThis.wouldLose = () => {
    const event = document.createEvent('BeforeUnloadEvent');
    event.initEvent('beforeunload', false, true);
    dispatchEvent(event);
    return event.defaultPrevented || event.returnValue !== '';
  };
  const on = (type, listener, capture = true) => addEventListener(type, (event) => event.isTrusted && listener(event), capture);
  const elementOf = (event) => event.composedPath().find((node) => node instanceof Element);
  const above = (event, selector) => event.composedPath().find((node) => node.matches?.(selector));
  const isField = (element) => element?.isContentEditable || element?.matches('textarea, input:read-write');
  const point = (x, y) => (self === top ? { x, y } : null);
  const linkOf = (event) => String(above(event, 'a[href]')?.href ?? '');

  function isOnText({ clientX: x, clientY: y }) {
    const node = document.caretPositionFromPoint?.(x, y)?.offsetNode;
    if (!(node instanceof Text)) return false;
    const range = document.createRange();
    range.selectNodeContents(node);
    return [...range.getClientRects()].some((box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom);
  }
  let hovered = '';
  on('mouseout', ({ relatedTarget }) => { if (!relatedTarget || relatedTarget.contentWindow) hovered = ''; });
  on('mousemove', (event) => {
    const element = elementOf(event);
    if (!element) return;
    let cursor = getComputedStyle(element).cursor.match(/[\\w-]*$/)[0];
    if (cursor === 'auto') cursor = isField(element) || isOnText(event) ? 'text' : 'default';
    const hover = { cursor, tooltip: above(event, '[title]')?.getAttribute('title').slice(0, 500) ?? '', link: linkOf(event).slice(0, 500) };
    if (hovered !== (hovered = JSON.stringify(hover))) say({ hover });
  });

  function focused() {
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  }
  let caretAt = '';
  function tellCaret() {
    const element = focused();
    if (!isField(element)) return;
    const inText = element.isContentEditable && getSelection().rangeCount > 0 && getSelection().getRangeAt(0).getClientRects()[0];
    const box = inText || element.getBoundingClientRect();
    const caret = point(box.left, Math.min(box.bottom, box.top + 40));
    if (caretAt !== (caretAt = JSON.stringify(caret))) say({ caret });
  }
  on('selectionchange', tellCaret);
  on('focusin', () => { caretAt = ''; tellCaret(); });

  on('contextmenu', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    const element = elementOf(event);
    const selection = element?.type === 'password' ? '' : String(getSelection()).slice(0, 100000);
    say({ menu: { link: linkOf(event), image: above(event, 'img')?.currentSrc ?? '', selection, editable: Boolean(isField(element)) } });
  }, false);

  let open;
  function openList(event) {
    const select = elementOf(event);
    if (event.defaultPrevented || !(select instanceof HTMLSelectElement) || select.multiple || select.size > 1) return;
    if (select.disabled || getComputedStyle(select).appearance === 'base-select') return;
    event.preventDefault();
    select.focus();
    open = { select, options: [...select.options].filter((option) => !option.hidden) };
    const list = open.options.map((option) => ({
      label: option.label, group: option.closest('optgroup')?.label ?? '', selected: option.selected, disabled: option.matches(':disabled'),
    }));
    const box = select.getBoundingClientRect();
    say({ list, at: point(box.left, box.bottom) });
  }
  on('mousedown', (event) => event.button === 0 && openList(event), false);
  const opens = ({ key, altKey }) => key === ' ' || key === 'F4' || (altKey && /^Arrow(Up|Down)$/.test(key));
  on('keydown', (event) => (opens(event) || event.key === 'Enter') && openList(event), false);
  function changed(field) {
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }));
  }
  globalThis.choose = (index) => {
    const option = open?.options[index];
    if (!option || option.selected) return;
    option.selected = true;
    changed(open.select);
  };

  let picking;
  function openPicker(event) {
    const field = elementOf(event);
    if (event.defaultPrevented || !(field instanceof HTMLInputElement) || field.disabled || field.readOnly) return;
    const { type, value, min, max, step } = field;
    if (!/^(date|time|month|week|datetime-local|color)$/.test(type)) return;
    const box = field.getBoundingClientRect();
    const icon = box.right - parseFloat(getComputedStyle(field).paddingRight) - 28;
    if (event.type === 'click' && type !== 'color' && event.clientX < icon) return;
    event.preventDefault();
    picking = field;
    say({ picker: { type, value, min, max, step }, at: point(box.left, box.bottom) });
  }
  if (${!canDock}) {
    on('click', openPicker, false);
    on('keydown', (event) => opens(event) && openPicker(event), false);
  }
  globalThis.pick = (value) => {
    picking.value = value;
    changed(picking);
  };

  globalThis.pasteImage = (name, type, base64) => {
    const element = focused();
    if (!document.hasFocus() || !element || element.contentWindow) return;
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0))], name, { type }));
    const isLeft = element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true }));
    if (isLeft && element.isContentEditable) document.execCommand('insertImage', false, 'data:' + type + ';base64,' + base64);
  };

  on('keydown', (event) => {
    if (event.defaultPrevented || event.keyCode !== 80 || event.altKey || event.shiftKey || event.ctrlKey === event.metaKey) return;
    event.preventDefault();
    print();
  }, false);

  if (self === top) on('fullscreenchange', () => say({ fullScreen: document.fullscreenElement !== null }));
})()`;
