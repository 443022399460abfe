import { windowsLine } from '@lumivane/runtime';

const CLASSES = 'HKEY_CURRENT_USER\\Software\\Classes';
/** What the registry calls the files that the application opens. */
const KIND = 'Lumivane.File';

const quoted = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`;

/**
 * What `reg import` reads to offer the application for files with these endings, by its own name and icon. Which program opens
 * them by itself stays as it is.
 */
export function registryFile(command: string[], endings: readonly string[], icon: string): string {
  const entries = [
    [KIND, `@="Lumivane"`],
    [`${KIND}\\shell\\open\\command`, `@=${quoted(`${windowsLine(command)} "%1"`)}`],
    [`${KIND}\\Application`, `"ApplicationName"="Lumivane"\r\n"ApplicationIcon"=${quoted(`${icon},0`)}`],
    ...endings.map((ending) => [`.${ending}\\OpenWithProgids`, `"${KIND}"=""`]),
  ];
  const blocks = entries.map(([key, value]) => `[${CLASSES}\\${key}]\r\n${value}`);
  return `\ufeff${['Windows Registry Editor Version 5.00', ...blocks].join('\r\n\r\n')}\r\n`;
}
