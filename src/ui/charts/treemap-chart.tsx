/*
 * Fills a measured box with one tile for each positive cell, its area in proportion to the value.
 * `squarifyTreemap` gives the boxes; each is then shrunk by the gap, left out if too small, and
 * given as many words as it has room for. The caller holds the selection, and without
 * `onCellPress` the tiles are plain pictures.
 */
import { Pressable } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import { useBoxSize } from '../hooks/use-box-size.ts';
import { getInitials } from '../lists/initials.ts';
import { type PieCell, spokenCell } from './cells.ts';
import { ChartEmpty } from './chart-canvas.tsx';
import styles from './charts.module.css';
import { squarifyTreemap } from './shapes.ts';

export interface TreemapCell extends PieCell {
  /** Has a pale fill, and so dark words. */
  muted?: boolean;
}

export interface TreemapChartProps {
  cells: readonly TreemapCell[];
  selectedId?: string | null;
  onCellPress?(id: string): void;
  emptyLabel?: string;
  height?: number;
  fill?: boolean;
  /** Of people, who have initials. */
  people?: boolean;
}

/**
 * Half of it comes off each side of a tile, so neighbours stand 3 px apart.
 */
const TILE_GAP = 3;

export function TreemapChart(props: TreemapChartProps) {
  const {
    cells,
    selectedId,
    onCellPress,
    emptyLabel = 'No cashier sales for this period',
    height = 280,
    fill,
    people,
  } = props;
  const [hostRef, host] = useBoxSize();
  const drawn = cells.filter(({ value }) => value > 0);
  if (drawn.length === 0) return <ChartEmpty label={emptyLabel} />;

  return (
    <div ref={hostRef} className={cx(styles.plot, fill && styles.grows)} style={{ minHeight: height }}>
      {squarifyTreemap(drawn, host.width, host.height).map((tile, index) => {
        // Both filters drop the same values and the tiles keep the given order, so the index leads
        // back to the cell with its label and fill.
        const cell = drawn[index];
        const [width, height] = [tile.width - TILE_GAP, tile.height - TILE_GAP];
        if (!cell || width < 4 || height < 4) return null;
        // The full text is in the title and the spoken name, because a small tile may show no
        // words at all.
        const look = {
          className: cx(styles.tile, cell.muted && styles.pale, cell.id === selectedId && styles.chosen),
          style: { left: tile.x + TILE_GAP / 2, top: tile.y + TILE_GAP / 2, width, height, background: cell.fill },
          title: spokenCell(cell),
          'aria-label': spokenCell(cell),
        };
        // After the gap, 100 by 60 holds label, value and share, 60 by 45 label and share, 40 by
        // 25 only the share. Initials need a height of 96 besides.
        const content = (
          <>
            {width >= 88 && height >= 56 && (
              <>
                {people && height >= 96 && <span className={styles.initials}>{getInitials(cell.label)}</span>}
                <span className="clip">{cell.label}</span>
                <b className="clip num">{cell.formattedValue}</b>
              </>
            )}
            {(width < 88 || height < 56) && width >= 56 && height >= 40 && <span className="clip">{cell.label}</span>}
            {width >= 32 && height >= 20 && <small>{cell.shareLabel}</small>}
          </>
        );
        // `role="img"` lets the plain tile carry its `aria-label` as a name, which a bare `div`
        // does not support.
        return onCellPress ? (
          <Pressable key={cell.id} {...look} aria-pressed={cell.id === selectedId} onPress={() => onCellPress(cell.id)}>
            {content}
          </Pressable>
        ) : (
          <div key={cell.id} role="img" {...look}>
            {content}
          </div>
        );
      })}
    </div>
  );
}
