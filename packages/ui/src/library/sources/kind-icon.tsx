/*
 * Draws a 15-pixel icon for a source's kind, hidden from screen readers, so the kind must also be
 * told in words wherever that matters.
 */
import type { SourceKind } from '@lumivane/core/library';
import {
  AudioLines,
  BookOpen,
  Captions,
  FileCode,
  FileText,
  Film,
  Globe,
  type LucideIcon,
  NotebookPen,
  Presentation,
  Sheet,
  SquarePen,
} from 'lucide-react';

/**
 * Kinds without an entry here get FileText from KindIcon, so a new kind can do without one.
 */
const icons: Partial<Record<SourceKind, LucideIcon>> = {
  epub: BookOpen,
  html: Globe,
  web: Globe,
  code: FileCode,
  ipynb: FileCode,
  tex: FileCode,
  sheet: Sheet,
  slides: Presentation,
  subtitle: Captions,
  audio: AudioLines,
  video: Film,
  inkbook: NotebookPen,
  inkcanvas: SquarePen,
};

export function KindIcon({ kind }: { kind: SourceKind }) {
  const Icon = icons[kind] ?? FileText;
  return <Icon size={15} aria-hidden />;
}
