/*
 * Shows one pill for the canvas: the state of a batch of variants while it isn't wholly ready, or
 * else a button to retry a pending layout check. The data come from the canvas store, and
 * `summarizeVariantBatch` decides what is told and whether the batch is busy. The pill opens a
 * popover with one row per variant, whose buttons hand stop and retry to `runVariantAction`;
 * nothing here changes the batch itself.
 */
import type { VariantBatchItem, VariantBatchState } from '@varnok/canvas-core/interface';
import { desktop, failure } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { useRef } from 'react';
import { useCanvas, useCanvasState } from '../state/canvas-state';
import { summarizeVariantBatch, type VariantBatchSummary } from './variant-batch';
import './variant-status.css';

const STATUS_WORDS = { drawing: 'Drawing', queued: 'Queued', ready: 'Ready', failed: 'Failed', stopped: 'Stopped' };

/** How the alternatives are getting on, or else that a layout check waits to be tried again. */
export function VariantStatus() {
  const batch = useCanvasState((state) => state.batch);
  // A check that waits for another revision than the document's present one isn't offered.
  const waitingCheck = useCanvasState(({ review, doc }) =>
    review?.status === 'pending' && review.revision === doc?.revision ? review.revision : undefined,
  );
  const summary = summarizeVariantBatch(batch);
  // The batch goes first: with one variant failed and a check pending, only the variants are shown
  // until all are ready.
  if (batch && summary && !summary.done) return <VariantsPill batch={batch} summary={summary} />;
  // Compared with undefined, so that a revision of 0 would still count.
  return waitingCheck === undefined ? null : <LayoutCheckPill revision={waitingCheck} />;
}

function LayoutCheckPill({ revision }: { revision: number }) {
  const { props, showNotice } = useCanvas();
  // Folder and canvas are read at the click, not at rendering. A rejected retry ends as a notice
  // instead of an unhandled rejection.
  const retry = () => {
    const { folder, canvasId } = props();
    desktop.canvas.retryReview(folder, canvasId, revision).catch((error) => showNotice(failure(error)));
  };
  return (
    <div className="cv-status-wrap cv-review">
      <button
        type="button"
        className="icon-button cv-status-pill"
        aria-label="Retry layout check"
        data-tooltip="Retry pending layout check"
        onClick={retry}
      >
        <Icon name="triangle-alert" />
      </button>
    </div>
  );
}

function VariantsPill({ batch, summary }: { batch: VariantBatchState; summary: VariantBatchSummary }) {
  const { store } = useCanvas();
  // Kept in the store, so unmounting the pill doesn't by itself close the popover.
  const isOpen = useCanvasState(({ statusOpen }) => statusOpen);
  const pill = useRef<HTMLButtonElement>(null);
  // Focus goes back to the pill, since the button that had it may vanish with the popover.
  const close = () => {
    store.setState({ statusOpen: false });
    pill.current?.focus();
  };
  const { active, label, detail } = summary;
  return (
    <div
      className="cv-status-wrap"
      role="presentation"
      onKeyDown={(event) => {
        // Keys bubble up here from the pill and the popover alike. While closed, Escape is left to
        // whoever else wants it.
        if (event.key !== 'Escape' || !isOpen) return;
        event.preventDefault();
        close();
      }}
    >
      {isOpen && <VariantsPopover batch={batch} summary={summary} close={close} />}
      <button
        ref={pill}
        type="button"
        className="chip cv-status-pill"
        aria-expanded={isOpen}
        onClick={() => store.setState({ statusOpen: !isOpen })}
      >
        {active && <span className="spinner" />}
        {label}
        {detail && <span className="cv-pill-muted">{detail}</span>}
        <Icon name={isOpen ? 'chevron-down' : 'chevron-up'} size={14} />
      </button>
    </div>
  );
}

/**
 * `summary` is computed once by `VariantStatus` and handed down, so pill and popover can't
 * disagree.
 */
interface VariantsPopoverProps {
  batch: VariantBatchState;
  summary: VariantBatchSummary;
  close: () => void;
}

function VariantsPopover({ batch, summary: { active, label }, close }: VariantsPopoverProps) {
  const { runVariantAction } = useCanvas();
  // Closes first and doesn't wait for the action; the pill goes on showing the progress. Without a
  // frame id the action is for the whole batch.
  const stop = () => {
    close();
    void runVariantAction('stop');
  };
  return (
    <section className="popover cv-status-pop" role="dialog" aria-label="Variants status">
      <header className="cv-status-head">
        {active && <span className="spinner" />}
        <strong>{label}</strong>
        {active && (
          <button type="button" className="chip cv-status-stop" onClick={stop}>
            Stop all
          </button>
        )}
      </header>
      <ul className="cv-status-list">
        {batch.items.map((item) => (
          <VariantRow key={item.frameId} item={item} isBusy={active} />
        ))}
      </ul>
    </section>
  );
}

/**
 * `isBusy` is about the batch, not the row: a failed variant can't be retried while another is
 * still drawing or queued. Only failed and stopped rows have the button, and an error takes the
 * place of the direction in the tooltip.
 */
function VariantRow({ item, isBusy }: { item: VariantBatchItem; isBusy: boolean }) {
  const { runVariantAction } = useCanvas();
  const { frameId, name, direction, status, error } = item;
  return (
    <li className="cv-status-row" data-state={status}>
      <span className="cv-st-ico">
        <StatusIcon status={status} />
      </span>
      <span className="cv-st-name cut" data-tooltip={error ?? direction}>
        {name}
      </span>
      <span className="cv-st-label">{STATUS_WORDS[status]}</span>
      {(status === 'failed' || status === 'stopped') && (
        <button
          type="button"
          className="icon-button"
          aria-label={`Retry ${name}`}
          data-tooltip={error ?? 'Retry this variant'}
          disabled={isBusy}
          onClick={() => void runVariantAction('retry', frameId)}
        >
          <Icon name="rotate-ccw" size={14} />
        </button>
      )}
    </li>
  );
}

/**
 * Failed and stopped share the triangle; the word beside it tells them apart.
 */
function StatusIcon({ status }: Pick<VariantBatchItem, 'status'>) {
  if (status === 'drawing') return <span className="spinner" />;
  if (status === 'queued') return <i className="cv-st-dot-queued" />;
  return <Icon name={status === 'ready' ? 'check' : 'triangle-alert'} size={14} />;
}
