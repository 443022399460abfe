import { mt, tx } from '@lumivane/core/i18n';
import { text } from '../tool-schema/index.ts';

/** As a model wrote them: a title is also made for arguments that the tool will refuse. */
export type Args = Record<string, unknown>;

/** A tool that acts on the open library. Its texts follow the interface language. */
export interface AppToolDecl {
  readonly name: string;
  readonly label: string;
  readonly description: string;
  /** A JSON Schema. */
  readonly parameters: object;
  /** The title of the approval card of a call that changes the library. */
  write?(args: Args): string | undefined;
  /** Asks at every level but `bypass`, and "allow the rest" never covers it. */
  confirm?: boolean;
  /** What a call is about, in a few words beside the label. */
  detail?(args: Args): string;
}

type Lazily<Fields> = { [Field in keyof Fields]: () => Fields[Field] };
type Texts = Pick<AppToolDecl, 'label' | 'description' | 'parameters'>;

export const appTool = <const Name extends string>(
  tool: Omit<AppToolDecl, keyof Texts> & Lazily<Texts> & { readonly name: Name },
): AppToolDecl & { readonly name: Name } => ({
  ...tool,
  get label() {
    return tool.label();
  },
  get description() {
    return tool.description();
  },
  get parameters() {
    return tool.parameters();
  },
});

export const said = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
export const items = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const named = (value: unknown): string => items(value).map(said).join(tx('、'));
export const dotted = (...values: unknown[]): string => values.map(said).filter(Boolean).join(' · ');

/** The title with the collection and map that the call names. */
export function inPlace(title: string, { set, map }: Args): string {
  const place = dotted(set, map);
  return place ? tx('{title}（在 {place}）', { title, place }) : title;
}

export const setArgument = () =>
  text(mt('集合的名字或 id；不传就是窗口里打开的集合', 'Collection name or id; by default the one open in the window'));

export const mapArguments = () => ({
  set: setArgument(),
  map: text(
    mt(
      '脑图的标题（同时传 set）或结果里 map: 后面的键；不传就是打开的那张，或集合里唯一的一张',
      'Map title (pass set too) or the key after "map:" in a result; by default the open map, or the only one of the collection',
    ),
  ),
});
