export interface OutlineEntry {
  title: string;
  /** From 0 to 3, by the line's indentation. */
  depth: number;
  /** Where the line's first sign stands in the text with line feeds only. */
  at: number;
}

/** No definition is written on a longer line, and the patterns would take their time over it. */
const LONGEST_LINE = 400;

const PYTHON = /^(?:async\s+)?(def|class)\s+([\p{L}_][\p{L}\p{N}_]*)/u;
const TYPE =
  /^(?:template\s*<.*>\s*)?(?:(?:typedef|inline|static|export)\s+)?(class|struct|namespace|enum\s+class|enum)\s+([\w:]+)(?![\w:]|\s+\*|\s+\w+\s*[,()=[])[^;]*$/;
const FUNCTION =
  /^(?:template\s*<.*>\s*)?(?:[\w:<>,*&~]+\s+)+\**&?([A-Za-z_~][\w:~]*)\s*\([^;]*\)(?:\s*(?:const|noexcept|override))*\s*\{?$/;
/** Statements, and the lines of a block comment. */
const NO_DEFINITION = /^(?:(?:if|for|while|switch|return|else|do|case)\b|[*:,&<>])/;

function pythonTitle(line: string): string | undefined {
  const [, keyword, name] = PYTHON.exec(line) ?? [];
  return keyword && (keyword === 'class' ? `class ${name}` : `${name}()`);
}

function cTitle(line: string): string | undefined {
  if (NO_DEFINITION.test(line)) return undefined;
  const [, keyword, type] = TYPE.exec(line) ?? [];
  if (keyword) return `${keyword.replace(/\s+/, ' ')} ${type?.replace(/:$/, '')}`;
  const name = FUNCTION.exec(line)?.[1];
  return name && `${name}()`;
}

const TITLES: Record<string, typeof cTitle> = { python: pythonTitle, c: cTitle, cpp: cTitle };

/** The classes and functions of Python, C and C++ code, in their order. */
export function codeOutline(code: string, language: string): OutlineEntry[] {
  const titleOf = TITLES[language];
  if (!titleOf) return [];
  const entries: OutlineEntry[] = [];
  let start = 0;
  for (const line of code.split(/\r\n?|\n/)) {
    const title = line.length <= LONGEST_LINE && titleOf(line.trim());
    if (title) {
      const indent = line.slice(0, line.length - line.trimStart().length);
      const depth = Math.min(3, Math.floor(indent.replaceAll('\t', '    ').length / 4));
      entries.push({ title, depth, at: start + indent.length });
    }
    start += line.length + 1;
  }
  return entries;
}
