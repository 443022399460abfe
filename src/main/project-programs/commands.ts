import { isRecord, parseJson } from '@lumivane/core/formats';

const isText = (value: unknown) => typeof value === 'string';

/** The words of one command often stand apart, so all texts of an object belong together. */
function commandsOf(value: unknown): string[] {
  if (isText(value)) return [value as string];
  // Permissions name what may be touched, not what runs.
  const { permissions: _, ...rest } = isRecord(value) ? value : { ...(value as unknown[]) };
  const [own, inner] = [[] as unknown[], [] as unknown[]];
  for (const [key, each] of Object.entries(rest)) {
    // A variable may name a file that is loaded first, but no command.
    if (key === 'env' && isRecord(each)) own.push(...Object.values(each).filter((text) => /[./\\]/.test(String(text))));
    else if (isText(each)) own.push(each);
    else if (Array.isArray(each) && each.every(isText)) own.push(...each);
    else if (typeof each === 'object') inner.push(each);
  }
  return [...(own.length > 0 ? [own.join('\n')] : []), ...inner.flatMap(commandsOf)];
}

/** The commands in a file by which a project configures an agent's shell. In a text for the model only a few run. */
export function commandsIn(path: string, text: string): string[] {
  if (/\.jsonc?$/i.test(path)) return commandsOf(parseJson(text) ?? text);
  if (/\.(?:toml|ya?ml)$/i.test(path)) return [text.replace(/^\s*#.*/gm, '')];
  if (/\.mdc?$/i.test(path)) return text.match(/(?<=!`)[^`\n]+|(?<=^[ \t-]*command:).+/gm) ?? [];
  // A program of its own.
  return [path];
}
