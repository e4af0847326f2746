import { useEffect, useRef, useState } from 'react';

/** Name by which the panel finds the frame among its elements. */
export const PREVIEW_NAME = 'Generated file preview';

/**
 * The site that renders HTML and SVG away from the interface's own origin. Nothing
 * when none is set, or when what is set is no such origin.
 */
export function previewOrigin(
  setting = document.documentElement.dataset.previewOrigin,
  own = location.origin,
): string | undefined {
  if (!setting || !URL.canParse(setting)) return undefined;
  const { origin } = new URL(setting);
  return origin === setting && origin !== own ? setting : undefined;
}

interface PreviewFrameProps {
  origin: string;
  content: string;
  /** Escape was pressed inside. */
  close: () => void;
  /** Tab left the frame. */
  leave: (backward: boolean) => void;
}

/** Shows a text as a page on the preview site. The text reaches it as a message, never by its address. */
export function PreviewFrame({ origin, content, close, leave }: PreviewFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [nonce] = useState(() => crypto.randomUUID());
  /** A frame that loads again needs the text again. */
  const [loads, setLoads] = useState(0);
  const latest = useRef({ close, leave });
  useEffect(() => {
    latest.current = { close, leave };
  });

  useEffect(() => {
    if (loads === 0) return;
    frame.current?.contentWindow?.postMessage({ type: 'varnok-file-preview', nonce, content }, origin);
  }, [loads, nonce, content, origin]);

  useEffect(() => {
    const hear = ({ origin: from, source, data }: MessageEvent) => {
      if (from !== origin || source !== frame.current?.contentWindow || data?.nonce !== nonce) return;
      if (data.type === 'varnok-preview-escape') latest.current.close();
      else if (data.type === 'varnok-preview-tab') latest.current.leave(data.backward === true);
    };
    window.addEventListener('message', hear);
    return () => window.removeEventListener('message', hear);
  }, [origin, nonce]);

  return (
    <iframe
      ref={frame}
      title={PREVIEW_NAME}
      aria-label={PREVIEW_NAME}
      src={`${origin}/#${nonce}`}
      sandbox="allow-scripts allow-same-origin"
      referrerPolicy="no-referrer"
      allow="camera 'none'; microphone 'none'; geolocation 'none'; payment 'none'"
      onLoad={() => setLoads((last) => last + 1)}
    />
  );
}
