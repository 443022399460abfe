/** What the desktop may open here; those it has no name for yet are named in `ownTypes`. */
export const types = [
  ...['text/markdown', 'application/pdf', 'application/epub+zip', 'text/html', 'application/xhtml+xml'],
  ...['application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'application/msword'],
  ...['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'text/csv'],
  ...['application/vnd.openxmlformats-officedocument.presentationml.presentation'],
  ...['application/x-ipynb+json', 'text/x-tex', 'text/plain', 'text/x-log', 'application/x-subrip', 'text/vtt'],
  ...['text/x-python', 'text/x-csrc', 'text/x-chdr', 'text/x-c++src', 'text/x-c++hdr'],
  ...['audio/mpeg', 'audio/mp4', 'audio/aac', 'audio/x-wav', 'audio/flac', 'audio/ogg', 'audio/x-opus+ogg'],
  ...['video/mp4', 'video/quicktime', 'video/webm', 'video/x-matroska', 'video/ogg'],
  ...['application/x-lumivane-inkbook', 'application/x-lumivane-inkcanvas'],
];

/** Names the application's own kinds of files for the desktop. */
export const ownTypes = `<?xml version="1.0" encoding="UTF-8"?>
<mime-info xmlns="http://www.freedesktop.org/standards/shared-mime-info">
  <mime-type type="application/x-lumivane-inkbook">
    <comment>Handwritten notebook</comment>
    <comment xml:lang="zh_CN">手写笔记本</comment>
    <glob pattern="*.inkbook"/>
  </mime-type>
  <mime-type type="application/x-lumivane-inkcanvas">
    <comment>Whiteboard</comment>
    <comment xml:lang="zh_CN">白板</comment>
    <glob pattern="*.inkcanvas"/>
  </mime-type>
</mime-info>
`;

/** A value of the entry, in which a backslash begins an escape. */
const escaped = (text: string) => text.replaceAll('\\', '\\\\');
const quoted = (part: string) => `"${part.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`;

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
StartupWMClass=lumivane
Categories=Office;Viewer;
MimeType=${types.join(';')};
`;
