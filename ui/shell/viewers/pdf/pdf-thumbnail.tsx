/*
 * Shows one page as a small button with its number. The picture is mounted only while the button
 * is in or near the visible part of the list, so a long document doesn't draw all its pages at
 * once. The slot has its final size even when empty, which keeps the list from shifting.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { PageSize, PdfDocument } from './pdf-document';
import { PdfPage } from './pdf-page';

/** Pixels that a page may take at most. */
const THUMBNAIL = { width: 76, height: 82 };

interface PdfThumbnailProps {
  document: PdfDocument;
  number: number;
  size: PageSize;
  isCurrent: boolean;
  unit: string;
  choose: (number: number) => void;
}

/** A page in the list of all pages, drawn while it is near. */
export function PdfThumbnail({ document, number, size, isCurrent, unit, choose }: PdfThumbnailProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const element = button.current;
    if (!element) return;
    const observer = new IntersectionObserver(([entry]) => setNear(entry?.isIntersecting === true), {
      root: element.parentElement,
      rootMargin: '100px',
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  // The place in the document, when the popover opens.
  const isCurrentAtFirst = useRef(isCurrent);
  // Runs once, before the paint; following every later change would move the list under somebody
  // who scrolls it.
  useLayoutEffect(() => {
    if (isCurrentAtFirst.current) button.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  // A page of 595 by 842 is limited by its height: 82 / 842 is about 0.097, which makes it 58 by
  // 82.
  const scale = Math.min(THUMBNAIL.width / size.width, THUMBNAIL.height / size.height);
  return (
    <button
      ref={button}
      type="button"
      aria-label={`${unit} ${number}`}
      aria-current={isCurrent ? 'page' : undefined}
      onClick={() => choose(number)}
    >
      <span className="pdf-slot" style={{ width: size.width * scale, height: size.height * scale }}>
        {isNear && <PdfPage document={document} number={number} scale={scale} thumbnail />}
      </span>
      {number}
    </button>
  );
}
