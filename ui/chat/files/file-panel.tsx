import { PanelResizer } from '@varnok/shell/kit/panel-resizer';
import { FileViewer } from '@varnok/shell/viewers/file-viewer';
import type { CSSProperties } from 'react';
import { useChat, useChatState } from '../conversation/chat';
import type { useFilePanelDock } from './use-file-panel-dock';
import './file-panel.css';

/** The open file, beside the conversation or over it. */
export function FilePanel({ dock }: { dock: ReturnType<typeof useFilePanelDock> }) {
  const { files, passLetters } = useChat();
  const conversation = useChatState((state) => state.id);
  const file = useChatState((state) => state.file);
  const locked = useChatState(({ composer, busy }) => composer.pending !== null || busy);
  if (!file || !conversation) return null;
  const { reference } = file;
  const { docked, canDock, width, min, max, fallback, choose } = dock;
  return (
    <div
      className="file-panel"
      onKeyDown={passLetters}
      style={{ '--viewer-panel-width': `${width}px` } as CSSProperties}
    >
      {docked && (
        <PanelResizer
          className="file-panel-resize"
          value={width}
          min={min}
          max={() => max}
          fallback={fallback}
          direction={-1}
          set={choose}
          label="Resize file panel"
          controls="file-viewer-panel"
        />
      )}
      <FileViewer
        conversation={conversation}
        reference={reference}
        docked={docked}
        canDock={canDock}
        locked={locked}
        onDock={() => files.dockFile(!docked)}
        onSelect={files.selectFileContext}
        onClose={files.closeFileViewer}
        onMetadata={(record) => files.takeFileRecord(reference, record)}
      />
    </div>
  );
}
