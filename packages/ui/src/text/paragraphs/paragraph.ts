import { buildTranslatedFragment, EMBEDDED, type Segment } from './segments.ts';
import { translationSheet } from './sheet.ts';

/** A label this short has its translation in the same line. */
const SHORT = 28;
/** An empty copy of these looks and acts as they do. */
const REPLACEABLE =
  'p, h1, h2, h3, h4, h5, h6, li, dd, dt, td, th, blockquote, figcaption, caption, div, span, a[href]';

/** The nodes that we have put into documents. */
export const inserted = new WeakSet<Node>();

const standIns = new WeakMap<Node, Element>();

/** What shows in a node's place while only its translation is shown. */
export function standInFor(node: Node | null): Element | undefined {
  if (!node) return undefined;
  const standIn = standIns.get(node);
  return standIn?.isConnected ? standIn : standInFor(node.parentNode);
}

export type Paragraph = ReturnType<typeof createParagraph>;

/** Puts the place for a translation after a run of nodes. */
export function createParagraph(run: ChildNode[], segment: Segment, mode: ShadowRootMode) {
  const parent = run[0]!.parentElement!;
  const host = document.createElement('jx-tr');
  const text = Object.assign(document.createElement('div'), { className: 't loading', dir: 'auto' });
  const shadow = host.attachShadow({ mode });
  shadow.adoptedStyleSheets = [translationSheet()];
  shadow.append(text);
  host.toggleAttribute('inline', segment.plain.length <= SHORT && !parent.closest('p, h1, h2, h3'));
  inserted.add(host);
  run.at(-1)!.after(host);

  let standIn: HTMLElement | undefined;
  let display: [value: string, priority: string] = ['', ''];

  /** The original is only hidden, since the page's scripts and the places of cards rely on it. */
  function showAlone(alone: boolean): void {
    if (alone === (standIn !== undefined)) return;
    text.classList.toggle('alone', alone);
    if (standIn) {
      parent.style.setProperty('display', ...display);
      run.at(-1)!.after(host);
      standIn.remove();
      standIn = undefined;
      return;
    }
    standIn = parent.cloneNode(false) as HTMLElement;
    standIn.removeAttribute('id');
    inserted.add(standIn);
    standIns.set(parent, standIn);
    standIn.append(host);
    parent.after(standIn);
    display = [parent.style.getPropertyValue('display'), parent.style.getPropertyPriority('display')];
    parent.style.setProperty('display', 'none', 'important');
  }

  function canStandAlone(): boolean {
    const own = new Set<Node>([...run, host]);
    const isWhole = [...parent.childNodes].every(
      (node) => own.has(node) || node instanceof Comment || (node instanceof Text && !node.data.trim()),
    );
    return isWhole && parent.matches(REPLACEABLE) && !segment.tags.some(({ element }) => element.matches(EMBEDDED));
  }

  const paragraph = {
    run,
    segment,
    state: 'loading' as 'loading' | 'shown' | 'empty' | 'failed' | 'removed',
    fill(translated: string | null, failed: boolean): void {
      if (paragraph.state !== 'loading') return;
      paragraph.state = translated ? 'shown' : failed ? 'failed' : 'empty';
      if (!translated) return void host.remove();
      text.classList.remove('loading');
      text.append(buildTranslatedFragment(translated, segment.tags));
    },
    restyle({ only, dim }: { only: boolean; dim: boolean }): void {
      text.classList.toggle('dim', dim);
      showAlone(only && paragraph.state === 'shown' && canStandAlone());
    },
    remove(): void {
      paragraph.state = 'removed';
      showAlone(false);
      host.remove();
    },
  };
  return paragraph;
}
