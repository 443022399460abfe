/*
 * The address field of a tab shows the current address, takes typed text, and offers a list made
 * of that text and of known pages. `typed` decides what is shown: null means the tab's address, a
 * string means the user's own words. Keys and clicks on the list end in `go`, which loads the
 * address in this tab or a new one and moves the focus to the page. Focus requests travel through
 * the view store, so other parts of the view can ask for the field to be focused and selected.
 */
import { tx } from '@lumivane/core/i18n';
import { Globe, History, Lock, LockOpen, Search, Star } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useId, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { shortUrl } from '../../frame/app/index.ts';
import { isComposing } from '../../kit/controls/index.ts';
import { addressOrSearch, isWebAddress, searchEngine, webAddress } from '../addresses/index.ts';
import { say } from '../controls/index.ts';
import { suggestUrls } from '../history/index.ts';
import { type BrowserTab, loadInTab, openTab, pageOf } from '../tabs/index.ts';
import { focusOn, onFocusWanted } from './view-store.ts';

/** What was typed comes first: Enter never goes anywhere else unasked. */
function choicesFor(typed: string) {
  if (!typed.trim()) return [];
  // The result can be null for text that may not be opened. It still becomes the first choice, so
  // that Enter gives the message in `go` rather than opening a suggestion.
  const url = addressOrSearch(typed);
  const isSearch = url !== null && webAddress(typed) === null;
  const note = isSearch ? tx('用 {engine} 搜索', { engine: searchEngine.get() }) : '';
  // A suggestion equal to the typed address is dropped, as it would repeat the first choice and
  // its React key.
  const known = suggestUrls(typed)
    .filter((suggestion) => suggestion.url !== url)
    .map(({ url, title, bookmark }) => ({
      url,
      title: title || url,
      note: shortUrl(url),
      icon: bookmark ? Star : History,
    }));
  return [{ url, title: typed, note, icon: isSearch ? Search : Globe }, ...known];
}

/** Letters of other scripts are shown as such in the path only, and never what could pass for something else. */
const readable = (url: string): string =>
  url.replace(/(?:%[89a-f][\da-f])+/gi, (bytes) => {
    try {
      return decodeURIComponent(bytes).replace(/[^\p{L}\p{N}]/gu, encodeURIComponent);
    } catch {
      return bytes;
    }
  });

function Security({ url }: { url: string }) {
  const isSecure = url.startsWith('https:');
  const label = isSecure ? tx('连接是加密的') : tx('连接没有加密，别在这里填密码');
  const Icon = isSecure ? Lock : LockOpen;
  return (
    <span className={isSecure ? 'web-security' : 'web-security open'} role="img" aria-label={label} title={label}>
      <Icon size={13} aria-hidden />
    </span>
  );
}

export function AddressBar({ tab, children }: { tab: BrowserTab; children: ReactNode }) {
  const field = useRef<HTMLInputElement>(null);
  const listId = useId();
  /** Null while the field shows the tab's address. */
  const [typed, setTyped] = useState<string | null>(null);
  const [hasFocus, setFocus] = useState(false);
  const [at, setAt] = useState(0);
  // Focus alone opens no list: `typed` is then still null, and empty text has no choices.
  const choices = useMemo(() => (hasFocus ? choicesFor(typed ?? '') : []), [typed, hasFocus]);
  // Only a page that has really come from the address vouches for it.
  const isShown = useStore(pageOf(tab.id).store, ({ url, error, title }) => {
    return isWebAddress(url) && url === tab.url && !error && title !== '';
  });
  useEffect(
    () =>
      onFocusWanted('address', () => {
        field.current?.focus();
        field.current?.select();
      }),
    [],
  );
  const [shownUrl, setShownUrl] = useState(tab.url);
  // Set during the render, so the old address is not drawn first. While the field has focus the
  // typed text stays, even if the page moves on.
  if (shownUrl !== tab.url) {
    setShownUrl(tab.url);
    if (!hasFocus) setTyped(null);
  }

  function go(url: string | null, inNewTab = false): void {
    if (url === null) {
      say(tx('只能打开 http 和 https 的网址'));
      return;
    }
    setTyped(null);
    if (inNewTab) openTab(url);
    else void loadInTab(tab.id, url);
    focusOn('page');
  }

  function onKeyDown(event: KeyboardEvent): void {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // While an input method is composing, Enter and the arrows belong to its candidate window.
    if (isComposing(event)) return;
    // Adding the length keeps the index from going negative: with three choices, up from 0 gives
    // (0 - 1 + 3) % 3 = 2.
    if (step && choices.length > 0) setAt((at + step + choices.length) % choices.length);
    else if (event.key === 'Enter' && choices[at]) go(choices[at].url, event.altKey);
    else if (event.key === 'Enter' && typed === null && tab.url) go(tab.url, event.altKey);
    else if (event.key === 'Escape' && typed !== null) setTyped(null);
    else if (event.key === 'Escape' && tab.url) focusOn('page');
    else return;
    event.preventDefault();
  }

  return (
    <div className="web-location">
      {isShown && typed === null ? (
        <Security url={tab.url} />
      ) : (
        <Search className="web-security" size={13} aria-hidden />
      )}
      <input
        ref={field}
        role="combobox"
        aria-label={tx('网址')}
        aria-expanded={choices.length > 0}
        aria-controls={listId}
        aria-autocomplete="list"
        aria-activedescendant={choices[at] && `${listId}-${at}`}
        placeholder={tx('搜索，或输入网址')}
        autoComplete="off"
        autoCapitalize="off"
        spellCheck={false}
        value={typed ?? readable(tab.url)}
        onChange={(event) => {
          setTyped(event.currentTarget.value);
          // New text brings new choices, so the mark returns to the typed text itself.
          setAt(0);
        }}
        onMouseDown={(event) => {
          // The first click selects the whole address; the default is prevented because it would
          // place the caret and undo the selection. Once the field has focus, clicks behave as
          // usual.
          if (hasFocus || event.button !== 0) return;
          event.preventDefault();
          focusOn('address');
        }}
        onCopy={(event) => {
          const { selectionStart, selectionEnd, value } = event.currentTarget;
          // When the whole displayed address is copied, the clipboard gets the real one with its
          // percent codes. A partial selection or typed text is copied as it appears.
          if (typed !== null || selectionStart !== 0 || selectionEnd !== value.length) return;
          event.preventDefault();
          event.clipboardData.setData('text/plain', tab.url);
        }}
        onFocus={() => setFocus(true)}
        onBlur={() => {
          setFocus(false);
          // Over a page, half-typed words would hide where one is.
          if (tab.url && document.hasFocus()) setTyped(null);
        }}
        onKeyDown={onKeyDown}
      />
      {children}
      {choices.length > 0 && (
        <div id={listId} className="web-choices" role="listbox" aria-label={tx('建议')}>
          {choices.map(({ url, title, note, icon: Icon }, index) => (
            <div
              key={url}
              id={`${listId}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === at}
              onMouseDown={(event) => {
                // Keeps the focus in the field; a blur would empty the list. The left button opens
                // here, the middle one in a new tab, and the right one does nothing.
                event.preventDefault();
                if (event.button < 2) go(url, event.button === 1);
              }}
            >
              <Icon className="web-icon" size={14} aria-hidden />
              <span>{title}</span>
              <small>{note}</small>
            </div>
          ))}
        </div>
      )}
    </div>
  );
}
