/*
 * Builds a file manager in the page's document and answers with `call('done', paths)`, where an
 * empty list means cancelled. `open` fetches the listing of a folder, `show` draws the rows that
 * pass the filter, `select` changes the choice, and `ready` marks it and decides whether the
 * accept button works. They share `listing` and `chosen`, so a change to either has to be followed
 * by `ready` or `show`. `finish` turns the choice into the answer.
 */
import type { Entry, Listing } from './folders.ts';
import type { DialogTexts } from './texts.ts';
import type { DialogScript } from './window.ts';

export interface ChooserOptions {
  texts: DialogTexts;
  start: { folder: string; name: string };
  places: { name: string; path: string }[];
  kind: 'files' | 'folders' | 'save';
  button: string;
  multiple: boolean;
  create: boolean;
  /**
   * Extensions come without a dot: `fits` compares them with what follows the last dot of a name,
   * so `a.tar.gz` counts as `gz`.
   */
  filters: { name: string; extensions: string[] }[];
  /** Where folders can't all be reached by clicks, such as the network shares of Windows. */
  typesPath: boolean;
}

/** Runs in the page: a small file manager to choose files, a folder, or a name to save under. */
export const chooseFiles: DialogScript = (given: ChooserOptions, call) => {
  const { texts, kind, filters } = given;
  let listing: Listing = { path: '', parent: null, entries: [] };
  // Paths. The arrow keys go on from the last one, and `finish` looks up the first.
  let chosen: string[] = [];
  // The row where a range with the shift key begins: the last one clicked or reached without it.
  let last = 0;

  const element = <K extends keyof HTMLElementTagNameMap>(tag: K, fields: object = {}): HTMLElementTagNameMap[K] => {
    const made = document.createElement(tag);
    Object.assign(made, fields);
    return made;
  };
  /** The key that ends a word composed by an input method ends nothing else. */
  const isWord = (event: KeyboardEvent) => event.isComposing || event.keyCode === 229;
  const button = (textContent: string, onclick: () => void) => element('button', { textContent, onclick });

  const path = element('span', { className: 'path grow' });
  const typed = element('input', { className: 'grow' });
  typed.onkeydown = (event) => {
    if (event.key !== 'Enter') return;
    // Otherwise the listener of the window would take the same Enter for accepting.
    event.stopPropagation();
    open(typed.value.trim());
  };
  const list = element('ul', { tabIndex: 0, role: 'listbox' });
  const name = element('input', { className: 'grow', placeholder: texts.name, value: given.start.name });
  const note = element('span', { className: 'grow' });
  const filter = element('select');
  const up = button('↑', () => listing.parent !== null && open(listing.parent));
  // `finish` is declared further down, so it is reached through an arrow function; naming it
  // directly here would throw.
  const accept = Object.assign(
    button(given.button, () => finish()),
    { className: 'main' },
  );
  // A select starts with its first option, so the first given filter holds from the beginning. The
  // one for all files comes last and has an empty value.
  for (const { name, extensions } of [...filters, { name: texts.allFiles, extensions: [] }])
    filter.append(new Option(name, extensions.join(' ').toLowerCase()));
  filter.onchange = () => show();

  const fits = ({ name, folder }: Entry) => {
    if (folder) return true;
    const extensions = filter.value.split(' ').filter(Boolean);
    // Where a folder is to be chosen no files are listed. Elsewhere an empty filter lets all of
    // them through.
    return kind !== 'folders' && (extensions.length === 0 || extensions.includes(name.split('.').pop()!.toLowerCase()));
  };

  const icon = (folder: boolean) => {
    const shape = folder ? 'M1 3h5l2 2h7v8H1z' : 'M3 1h7l3 3v11H3z';
    // Made by createElement it would be an unknown HTML element, which draws nothing.
    const picture = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
    for (const [key, value] of Object.entries({
      width: '16',
      height: '16',
      fill: folder ? 'currentColor' : 'none',
      stroke: 'currentColor',
    }))
      picture.setAttribute(key, value);
    const line = document.createElementNS('http://www.w3.org/2000/svg', 'path');
    line.setAttribute('d', shape);
    picture.append(line);
    return picture;
  };

  const ready = () => {
    // Folders count only where a folder is wanted: with just a folder selected among files, the
    // button stays off.
    const wanted = listing.entries.filter(
      ({ path, folder }) => chosen.includes(path) && folder === (kind === 'folders'),
    );
    // Among the drives of Windows there is no place yet.
    accept.disabled =
      kind === 'save'
        ? !listing.path || name.value.trim() === ''
        : (kind === 'files' || !listing.path) && wanted.length === 0;
    for (const row of list.children)
      row.setAttribute('aria-selected', String(chosen.includes((row as HTMLElement).dataset.path!)));
  };

  // `index` counts in `entries`, which must be the filtered list that the rows were made from,
  // since `list.children` is read by the same index.
  const select = (index: number, entries: Entry[], { shiftKey = false, ctrlKey = false, metaKey = false } = {}) => {
    const { path, folder, name: own } = entries[index]!;
    if (given.multiple && shiftKey) {
      // With `last` at 5 a click on row 2 takes rows 2 to 5, folders left out. `last` stays, so
      // the next click with shift draws the range anew from there.
      const [from, to] = [Math.min(last, index), Math.max(last, index)];
      chosen = entries
        .slice(from, to + 1)
        .filter(({ folder }) => !folder)
        .map(({ path }) => path);
    } else {
      const more = given.multiple && (ctrlKey || metaKey);
      const others = chosen.filter((other) => other !== path);
      // With ctrl or cmd a path already chosen drops out and another one is added; without them
      // the path replaces the whole choice.
      chosen = more ? (others.length < chosen.length ? others : [...chosen, path]) : [path];
      last = index;
    }
    if (kind === 'save' && !folder) name.value = own;
    list.children[index]?.scrollIntoView({ block: 'nearest' });
    ready();
  };

  const show = () => {
    const entries = listing.entries.filter(fits);
    // The invisible left-to-right mark keeps a leading slash at the front even where the text is
    // laid out from right to left.
    path.textContent = `\u200e${listing.path}`;
    typed.value = listing.path;
    up.disabled = listing.parent === null;
    list.replaceChildren(
      ...entries.map((entry, index) => {
        const row = element('li', { role: 'option' });
        row.dataset.path = entry.path;
        row.append(icon(entry.folder), element('span', { textContent: entry.name }));
        row.onclick = (event) => select(index, entries, event);
        row.ondblclick = () => (entry.folder ? open(entry.path) : finish());
        return row;
      }),
    );
    if (entries.length === 0) list.append(element('div', { className: 'note', textContent: texts.emptyFolder }));
    // Assigned, not added as a listener, so each drawing replaces the handler that knew the former
    // entries.
    list.onkeydown = (event) => {
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      if (!step || entries.length === 0) return;
      event.preventDefault();
      // This is -1 when nothing is chosen: down then gives row 0, and up gives -2, which is held
      // at 0.
      const from = entries.findIndex(({ path }) => path === chosen.at(-1));
      select(Math.max(0, Math.min(entries.length - 1, from + step)), entries);
    };
    ready();
  };

  const open = async (folder: string) => {
    try {
      // When this rejects, the former listing and choice stay, and `show` puts the old path back
      // into the field for typing.
      listing = await call('list', folder);
      chosen = [];
      note.textContent = '';
    } catch (error) {
      note.textContent = (error as Error).message;
    }
    show();
  };

  const finish = async () => {
    const entry = listing.entries.find(({ path }) => path === chosen[0]);
    if (kind === 'save') {
      const target = await call('place', listing.path, name.value.trim(), filter.value.split(' ')[0]);
      // The button's text holds the state: an existing target first turns it into the question
      // whether to replace, and accepting once more goes through.
      if (target.exists && accept.textContent !== texts.replace) {
        accept.textContent = texts.replace;
        return;
      }
      return call('done', [target.path]);
    }
    // With no folder chosen in the list, the open one is the answer.
    if (kind === 'folders') return call('done', [entry?.path ?? listing.path]);
    if (entry?.folder) return open(entry.path);
    if (chosen.length > 0) call('done', chosen);
  };

  name.oninput = () => {
    // Another name is another target, so typing withdraws the question whether to replace.
    accept.textContent = given.button;
    ready();
  };
  addEventListener('keydown', (event) => {
    const { key, target } = event;
    if (isWord(event)) return;
    if (key === 'Escape') call('done', []);
    // A focused button answers Enter with its own click; without the check for buttons both would
    // happen.
    if (key === 'Enter' && !accept.disabled && !(target instanceof HTMLButtonElement)) finish();
    // Only in the list, because in the text fields Backspace has to delete characters.
    if (key === 'Backspace' && target === list && listing.parent !== null) open(listing.parent);
  });

  const header = element('header');
  header.append(
    up,
    given.typesPath ? typed : path,
    ...given.places.map(({ name, path }) => button(name, () => open(path))),
  );
  if (given.create) {
    const folderName = element('input', { placeholder: texts.newFolder });
    folderName.onkeydown = async (event) => {
      if (event.key !== 'Enter' || isWord(event)) return;
      event.stopPropagation();
      try {
        // `open` handles its own failures, so the catch below sees those of `create`, and the
        // typed name stays for another try.
        await open(await call('create', listing.path, folderName.value.trim()));
        folderName.value = '';
      } catch (error) {
        note.textContent = (error as Error).message;
      }
    };
    header.append(folderName);
  }
  const footer = element('footer');
  footer.append(kind === 'save' ? name : note);
  if (filters.length > 0) footer.append(filter);
  footer.append(
    button(texts.cancel, () => call('done', [])),
    accept,
  );
  document.body.append(header, list, footer);
  (kind === 'save' ? name : list).focus();
  open(given.start.folder);
};
