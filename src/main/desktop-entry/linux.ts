import { entryCommand, entryValue, windowClass } from '@lumivane/runtime';

/**
 * The kinds of files that can be shown; others join when there is a reader for them. Source code and tables count as plain
 * text, too: named here, they would open in Lumivane and no longer in the user's editor.
 */
export const types = [
  ...['text/markdown', 'application/pdf', 'text/html', 'application/xhtml+xml', 'text/plain'],
  ...['application/epub+zip', 'application/msword', 'application/vnd.ms-excel'],
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  ...['application/vnd.openxmlformats-officedocument.presentationml.presentation', 'application/vnd.ms-powerpoint'],
  'application/vnd.oasis.opendocument.spreadsheet',
  'application/x-ipynb+json',
  ...['audio/mpeg', 'audio/mp4', 'audio/aac', 'audio/x-wav', 'audio/flac', 'audio/ogg', 'audio/x-opus+ogg'],
  ...['video/mp4', 'video/quicktime', 'video/webm', 'video/x-matroska', 'video/ogg'],
];

/** By this the desktop lists the application and offers it for files. On X11 it finds the windows by the file's name. */
export const desktopEntry = (command: string[], icon: string): string => `[Desktop Entry]
Type=Application
Name=Lumivane
GenericName=Reader and Notes
GenericName[zh_CN]=阅读与笔记
Comment=Read, take notes and think with a library of your own
Comment[zh_CN]=在自己的书库里阅读、记笔记和思考
${entryCommand(command, ' %F')}
Icon=${entryValue(icon)}
Terminal=false
StartupWMClass=${windowClass}
SingleMainWindow=true
Categories=Office;Viewer;
MimeType=${types.join(';')};
`;
