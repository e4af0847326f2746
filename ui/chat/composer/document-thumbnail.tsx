import { Icon } from '@varnok/shell/kit/icon';
import { openPdf, type PdfDocument } from '@varnok/shell/viewers/pdf/pdf-document';
import { PdfPage } from '@varnok/shell/viewers/pdf/pdf-page';
import { useEffect, useState } from 'react';

interface FirstPage {
  document: PdfDocument;
  scale: number;
  ratio: number;
}

/** Pixels of the drawing's longer side. */
const LONGER_SIDE = 320;

/** The first page of an uploaded PDF; an icon until it is drawn, or when it can't be. */
export function DocumentThumbnail({ id }: { id: string }) {
  const [page, setPage] = useState<FirstPage>();
  useEffect(() => {
    const opening = openPdf(`/api/chat/documents/${id}`, { decodesAside: true });
    let isWanted = true;
    const read = async () => {
      const document = await opening.document;
      const { width, height } = (await document.getPage(1)).getViewport({ scale: 1 });
      if (isWanted) setPage({ document, scale: LONGER_SIDE / Math.max(width, height), ratio: width / height });
    };
    // A locked or broken document keeps its icon.
    read().catch(() => undefined);
    return () => {
      isWanted = false;
      setPage(undefined);
      opening.close();
    };
  }, [id]);
  return (
    <span className="attached-page">
      <Icon name="file-text" />
      {page && (
        <span style={{ aspectRatio: page.ratio }} data-wide={page.ratio > 34 / 44 ? '' : undefined}>
          <PdfPage document={page.document} number={1} scale={page.scale} thumbnail />
        </span>
      )}
    </span>
  );
}
