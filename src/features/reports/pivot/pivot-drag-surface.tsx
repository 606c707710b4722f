/*
 * Wraps content so that it can be dragged, dropped on, or both, depending on which props are
 * given. The dragged field travels as JSON in the browser's drag data, and a drop parses it and
 * reports it with the target's zone and index. What a drop does to the layout is left to the
 * caller.
 */
import type { DragEvent, ReactNode } from 'react';
import {
  PIVOT_DND_MIME,
  type PivotDragPayload,
  type PivotDrop,
  type PivotZone,
  parsePivotDragPayload,
} from '#services/reports/library/pivot-layout.ts';
import { cx } from '#ui/index.ts';
import styles from './pivot.module.css';

export interface PivotDragSurfaceProps {
  children: ReactNode;
  className?: string;
  /** Makes it draggable. */
  payload?: PivotDragPayload;
  /** With `onDropField`, makes it a target. */
  dropZone?: PivotZone;
  /**
   * Left out when the target is a whole zone and not a place within it.
   */
  dropIndex?: number;
  onDropField?(drop: PivotDrop): void;
  onHover?(isOver: boolean): void;
  onDragStart?(): void;
  onDragEnd?(): void;
  dragging?: boolean;
}

export function PivotDragSurface(props: PivotDragSurfaceProps) {
  const { payload, dropZone: zone, dropIndex: index, onDropField, onHover } = props;

  function start({ dataTransfer }: DragEvent) {
    // Written under two types; the drop reads the pivot's own first and falls back to plain text.
    for (const type of [PIVOT_DND_MIME, 'text/plain']) dataTransfer.setData(type, JSON.stringify(payload));
    dataTransfer.effectAllowed = 'move';
    props.onDragStart?.();
  }

  /** A chip keeps the event from its zone, or a drop would count twice. */
  function accept(event: DragEvent, isOver: boolean) {
    // Browsers refuse a drop unless the events of dragging over are cancelled.
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = 'move';
    onHover?.(isOver);
  }

  const source = payload && { draggable: true, onDragStart: start, onDragEnd: props.onDragEnd };
  const target = zone &&
    onDropField && {
      onDragEnter: (event: DragEvent) => accept(event, true),
      onDragOver: (event: DragEvent) => accept(event, true),
      onDragLeave: () => onHover?.(false),
      onDrop(event: DragEvent) {
        accept(event, false);
        const { dataTransfer } = event;
        const dropped = parsePivotDragPayload(
          dataTransfer.getData(PIVOT_DND_MIME) || dataTransfer.getData('text/plain'),
        );
        // Something else dragged in, such as selected text, does not parse to a payload and is
        // ignored.
        if (dropped) onDropField({ payload: dropped, zone, index });
      },
    };

  return (
    <div
      {...source}
      {...target}
      className={cx(props.className, payload && styles.draggable, props.dragging && styles.dragging)}
    >
      {props.children}
    </div>
  );
}
