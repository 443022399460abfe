import {
  Bug,
  Check,
  ChevronRight,
  CircleCheck,
  CircleQuestionMark,
  ClipboardList,
  Copy,
  Film,
  type IconNode,
  Info,
  Lightbulb,
  ListChecks,
  ListTree,
  NotebookPen,
  Quote,
  TriangleAlert,
  X,
  Zap,
} from 'lucide';

const icons = {
  copy: Copy,
  check: Check,
  chevron: ChevronRight,
  video: Film,
  note: NotebookPen,
  abstract: ClipboardList,
  info: Info,
  todo: ListChecks,
  tip: Lightbulb,
  success: CircleCheck,
  question: CircleQuestionMark,
  warning: TriangleAlert,
  failure: X,
  danger: Zap,
  bug: Bug,
  example: ListTree,
  quote: Quote,
} satisfies Record<string, IconNode>;

export type IconName = keyof typeof icons;

const drawn = new Map<IconName, string>();

/** The icon as an `svg` element for HTML texts; it takes the colour and size of the text around it. */
export function iconHtml(name: IconName): string {
  let html = drawn.get(name);
  if (html === undefined) {
    const shapes = icons[name].map(([tag, attributes]) => {
      const written = Object.entries(attributes).map(([key, value]) => ` ${key}="${value}"`);
      return `<${tag}${written.join('')}></${tag}>`;
    });
    html = `<svg class="md-icon" viewBox="0 0 24 24" aria-hidden="true">${shapes.join('')}</svg>`;
    drawn.set(name, html);
  }
  return html;
}

/** Stands for an icon in HTML that has yet to be cleaned. */
export const iconMark = (name: IconName | 'copy-image'): string => `<i data-icon="${name}"></i>`;

export const isIconName = (name: string): name is IconName => Object.hasOwn(icons, name);
