/** The kinds of files that can be shown; others join when there is a reader for them. */
export const types = [
  ...['text/markdown', 'application/pdf', 'text/html', 'application/xhtml+xml', 'text/plain', 'text/x-log'],
  ...['text/csv', 'text/x-tex', 'application/x-subrip', 'text/vtt'],
  ...['application/epub+zip', 'application/msword', 'application/vnd.ms-excel', 'text/tab-separated-values'],
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  ...['application/vnd.openxmlformats-officedocument.presentationml.presentation', 'application/vnd.ms-powerpoint'],
  'application/vnd.oasis.opendocument.spreadsheet',
  ...['text/x-python', 'text/x-csrc', 'text/x-chdr', 'text/x-c++src', 'text/x-c++hdr', 'application/x-ipynb+json'],
  ...['audio/mpeg', 'audio/mp4', 'audio/aac', 'audio/x-wav', 'audio/flac', 'audio/ogg', 'audio/x-opus+ogg'],
  ...['video/mp4', 'video/quicktime', 'video/webm', 'video/x-matroska', 'video/ogg'],
];

/** A value of the entry, in which a backslash begins an escape. */
const escaped = (text: string) => text.replaceAll('\\', '\\\\');
const quoted = (part: string) => `"${part.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`;

/** What Wayland's desktops call the windows, after the application in the browser. Those of X11 find them by this file's name. */
const windowClass = 'chrome-aabdapliogpleahcljnnbhkioifjjnic-Default';

/** By this the desktop lists the application and offers it for files. */
export const desktopEntry = (command: string[], icon: string): string => `[Desktop Entry]
Type=Application
Name=Lumivane
GenericName=Reader and Notes
GenericName[zh_CN]=阅读与笔记
Comment=Read, take notes and think with a library of your own
Comment[zh_CN]=在自己的书库里阅读、记笔记和思考
TryExec=${escaped(command[0] ?? '')}
Exec=${escaped(command.map(quoted).join(' '))} %F
Icon=${escaped(icon)}
Terminal=false
StartupWMClass=${windowClass}
Categories=Office;Viewer;
MimeType=${types.join(';')};
`;
