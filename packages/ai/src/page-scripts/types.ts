import type { CostLine } from '../ui-labels/index.ts';

/** Where scripts run and element numbers live: on the elements, or where the page cannot see them. */
export type ScriptWorld = 'main' | 'isolated';

export interface ScriptOpts {
  world: ScriptWorld;
  /** Of a fill: whatever number is asked for, the script is about the element that it has pinned. */
  pin?: string;
}

/** Boxes in the viewport of this size, each as left, top, width and height in CSS pixels. */
export interface SecretRects {
  w: number;
  h: number;
  rects: [number, number, number, number][];
}

export interface SnapItem {
  ref: number;
  role: string;
  name: string;
  /** On screen. */
  on: boolean;
  checked?: boolean;
  /** A secret field that holds something. It never has a `value`. */
  filled?: boolean;
  value?: string;
}

export interface Snap {
  title: string;
  url: string;
  /** Scroll offset, viewport height and page height. */
  y: number;
  vh: number;
  h: number;
  /** Those on screen come first. */
  items: SnapItem[];
  /** How many are not listed. */
  more: number;
  text: string;
}

/** Words and fields of the block that a press is about. */
interface BlockAround {
  words: string[];
  /**
   * Of a secret one the value is only a mark that changes with it. `chosen`: from what the page offers. `own`: the element
   * itself. `apart`: of another form.
   */
  fields: { name: string; value: string; secret?: boolean; chosen?: boolean; own?: boolean; apart?: boolean }[];
  /** Lines whose numbers change by themselves, with U+E000 in place of each. */
  counters?: string[];
}

/** A line of the page that names an amount. */
export interface PriceLine extends CostLine {
  /** In the block that the press is about. */
  near?: boolean;
  /** Of one of several things that each have a price. */
  listed?: boolean;
}

export interface AroundInfo extends BlockAround {
  /** When it was read. */
  at: number;
  /** Which of several that have its name, from 1. */
  which?: { at: number; of: number };
  /** The largest block around it that can still be read at a glance. */
  wide?: BlockAround;
  /** Money moves with the press, and the element itself says how much. */
  pays?: boolean;
  priced?: boolean;
  /** What has changed there since it was read before. */
  change?: string;
  /** The heading under which it stands. */
  title?: string;
  /** What the small dialog asks in which it stands. */
  question?: string;
  /** It stands in a notice about cookies. */
  consents?: boolean;
  /** There is a text beside it that somebody writes. */
  writing?: boolean;
  prices?: PriceLine[];
  /** It belongs to one of several things that each have a price. */
  listed?: boolean;
  /** The names of the equal buttons in whose row it stands, and of those apart from them. */
  row?: { alike: string[]; apart: string[] };
  /** It stands behind all that somebody has written in its form. */
  ends?: boolean;
}

export interface ElementInfo {
  /** A link that a script sends in place of following it. */
  acts?: boolean;
  /** Tells it from others that look the same, for as long as its document lives. */
  identity?: string;
  name: string;
  role: string;
  /** In upper case. */
  tag: string;
  type?: string;
  /** For a password, a verification code or a card number. */
  secret: boolean;
  /** Takes text; so does a dropdown. */
  editable: boolean;
  /** A button that submits a form. */
  submit: boolean;
  /** The only one of its form. */
  alone?: boolean;
  /** Its form sends with POST. */
  post: boolean;
  href?: string;
  /** Where its form sends. */
  action?: string;
  inFrame: boolean;
  /** What it shows, without a field's value. */
  words?: string;
  /** For a field: the name of the button that Enter presses. */
  defaultButton?: string;
  /** Another site's frame, whose content cannot be read. */
  opaque?: boolean;
  /** What it is called besides. */
  title?: string;
  /** It stands among tools, such as those of an editor. */
  tool?: boolean;
  /** What the page calls the pictures on it. */
  icons?: string;
  /** Of its words, as the page declares it. */
  language?: string;
  /** It searches, or takes what is searched for. */
  searches?: boolean;
  /** It only shows or hides something, such as a menu. */
  opens?: boolean;
  /** The page calls it, or its group, tabs, filters, sizes, pictures or the like. */
  views?: boolean;
  /** It gives a form's fields back what they held at first. */
  resets?: boolean;
  /** A button of a form that another one sends. */
  helps?: boolean;
  around?: AroundInfo;
  /** What the model has read under its number. */
  read?: { ref: number; name: string; words: string; at: number };
}

export type InspectInfo = ElementInfo;

export interface LocateInfo extends ElementInfo {
  /** Its centre, in CSS pixels of the viewport. */
  x: number;
  y: number;
  /** The name of what a click there would hit instead. */
  cover?: string;
}

/** Empty when nothing has the focus. */
export type FocusRaw = Partial<ElementInfo> & { inForm?: boolean };

export interface FocusInfo extends Partial<Omit<ElementInfo, 'post' | 'type'>> {
  submitPost: boolean;
  secret: boolean;
  inFrame: boolean;
}
