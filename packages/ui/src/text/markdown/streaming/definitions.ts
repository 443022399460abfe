const definition = /^ {0,3}\[([^\]\n]+)\]:\s*(?:<[^<>\n]*>|[^\s<]\S*)(?:\s+(?:"[^"]*"|'[^']*'|\([^()]*\)))?\s*$/;

/** The addresses that a text gives for its reference links, by their labels in lower case. */
export function findDefinitions(blocks: readonly string[]): Map<string, string> {
  const found = new Map<string, string>();
  for (const block of blocks) {
    const label = definition.exec(block)?.[1]?.toLowerCase();
    if (label && !found.has(label)) found.set(label, block.trimEnd());
  }
  return found;
}

/** A block after the addresses that its links refer to, so that it can be read alone. */
export function withDefinitions(block: string, definitions: ReadonlyMap<string, string>): string {
  if (definitions.size === 0 || !block.includes(']')) return block;
  const text = block.toLowerCase();
  const needed = [...definitions].filter(([label]) => text.includes(`[${label}]`)).map(([, source]) => source);
  return needed.length > 0 ? `${needed.join('\n')}\n\n${block}` : block;
}
