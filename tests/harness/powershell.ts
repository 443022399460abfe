/*
 * Parses a PowerShell script with tree-sitter and collects the text of what does not fit the
 * grammar; an empty list means that it parsed.
 */
import { fileURLToPath } from 'node:url';
import { Language, type Node, Parser } from 'web-tree-sitter';

const GRAMMAR = fileURLToPath(import.meta.resolve('tree-sitter-powershell/tree-sitter-powershell.wasm'));

/**
 * Does not descend below a fault, so nested ones are not listed twice. A missing token has no text
 * and gives an empty entry.
 */
const faultsBelow = (node: Node): string[] =>
  node.isError || node.isMissing ? [node.text.slice(0, 100)] : node.children.flatMap((child) => faultsBelow(child!));

/** The places that PowerShell would not understand in a script. */
export async function faultsIn(script: string): Promise<string[]> {
  await Parser.init();
  const parser = new Parser().setLanguage(await Language.load(GRAMMAR));
  return faultsBelow(parser.parse(script)!.rootNode);
}
