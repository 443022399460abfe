/*
 * Turns a bot into a text file and back, with its fields in the front matter and its instructions
 * as the body. Reading checks each field by itself and falls back where one doesn't fit, while the
 * id comes from the caller and not from the file. Writing puts each value on one line, leaves out
 * empty ones and quotes those that could be misread.
 */
import type { BotAvatar, BotDef, BotId } from '@lumivane/core/bots';
import { parseFrontMatter } from '../../front-matter/index.ts';
import { oneLine } from '../texts/index.ts';

/**
 * shapeOf picks by position here, so adding or reordering shapes changes the look of bots whose
 * file names no known shape.
 */
export const AVATAR_SHAPES = ['dot', 'pebble', 'drop', 'leaf', 'spark', 'cloud', 'shell', 'moon'] as const;
export const AVATAR_COLORS = ['blue', 'teal', 'green', 'yellow', 'orange', 'red', 'purple', 'gray'] as const;

/**
 * Checks the form alone, with a time zone required; a text that doesn't match is read as no time.
 */
const TIME_STAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:\d\d)$/;

const member = <Item extends string>(list: readonly Item[], value: string): Item | undefined =>
  list.find((item) => item === value);

/** The same bot always gets the same shape. */
function shapeOf(bot: BotId): string {
  let sum = 0;
  // The remainder keeps the sum below 9973. For the id "a" it is 97, and 97 % 8 = 1 picks
  // "pebble".
  for (const char of bot) sum = (sum * 31 + char.charCodeAt(0)) % 9973;
  return AVATAR_SHAPES[sum % AVATAR_SHAPES.length]!;
}

/** Reads "shape color" as `writeAvatar` writes it. */
export function readAvatar(text: string): BotAvatar | null {
  const [shape = '', color = '', ...rest] = oneLine(text).split(' ');
  const known = member(AVATAR_SHAPES, shape) && member(AVATAR_COLORS, color) && rest.length === 0;
  return known ? { shape, color } : null;
}

export const writeAvatar = ({ shape, color }: BotAvatar): string => `${shape} ${color}`;

/** Takes any text: what it doesn't understand falls back to what a new bot has. */
export function readBotFile(text: string, id: BotId): BotDef {
  // Without readable front matter the whole text becomes the instructions.
  const { data, body } = parseFrontMatter(text) ?? { data: {}, body: text };
  const value = (key: string) => oneLine(data[key]);
  const time = (key: string) => (TIME_STAMP.test(value(key)) ? value(key) : '');
  return {
    id,
    name: value('name') || id,
    ...(value('label') && { label: value('label') }),
    avatar: {
      shape: member(AVATAR_SHAPES, value('avatar-shape')) ?? shapeOf(id),
      color: member(AVATAR_COLORS, value('avatar-color')) ?? 'blue',
    },
    instructions: body.replace(/^\uFEFF/, '').trim(),
    // The only kind there is; the key keeps its place for others.
    computer: { kind: 'local' },
    created: time('created'),
    updated: time('updated'),
    rev: /^\d{1,15}$/.test(value('rev')) ? Number(value('rev')) : 0,
    ...(time('primary') && { primary: time('primary') }),
  };
}

/**
 * Quotes a value that starts like YAML syntax or holds a "#", using a mark the value doesn't
 * contain. One that has both marks goes into an indented block instead.
 */
function entry(key: string, value: string): string {
  if (!/^["'[|>]|#/.test(value)) return `${key}: ${value}`;
  const quote = ['"', "'"].find((mark) => !value.includes(mark));
  return quote ? `${key}: ${quote}${value}${quote}` : `${key}: |-\n  ${value}`;
}

export function writeBotFile(bot: BotDef): string {
  const values = {
    id: bot.id,
    name: bot.name,
    label: bot.label,
    'avatar-shape': bot.avatar.shape,
    'avatar-color': bot.avatar.color,
    computer: bot.computer.kind,
    rev: String(bot.rev),
    created: bot.created,
    updated: bot.updated,
    primary: bot.primary,
  };
  // A missing label or primary gets no line, so it is absent again after reading.
  const lines = Object.entries(values).flatMap(([key, value]) => (oneLine(value) ? entry(key, oneLine(value)) : []));
  const duties = bot.instructions.trim();
  return `---\n${lines.join('\n')}\n---\n${duties && `${duties}\n`}`;
}
