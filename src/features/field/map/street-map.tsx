/*
 * Draws routes, stops and headquarters on a Leaflet map that lives outside React's rendering. One
 * effect builds the map and tears it down; a second redraws the overlays whenever their content
 * changes. They share the map through the `shown` ref, and the building effect must stand first so
 * that the ref is filled when the redraw runs. Further refs remember the last view and the last
 * fit, so that a redraw does not move the map under the user.
 */
import 'leaflet/dist/leaflet.css';
import L from 'leaflet';
import { useEffect, useEffectEvent, useRef } from 'react';
import { html } from '#lib/html.ts';
import { formatClockRange, type MapPoint } from '#lib/trade/field/visit-map.ts';
import { clamp } from '#lib/values.ts';
import { cloudKnown } from '#platform/api-base-url.ts';
import { BUILD_SETTINGS, getRuntimeConfig } from '#platform/deployment.ts';
import { cx } from '#ui/index.ts';
import type { AgentMapStop, AgentMapViewProps } from './agent-map-view.tsx';
import styles from './map-view.module.css';

const ACCRA = { lat: 5.56, lng: -0.18 };
const MARGIN = 72;
const BIG_SALE_CENTS = 80_000;
const CREDIT =
  '© <a href="https://www.openstreetmap.org/copyright" target="_blank" rel="noreferrer">OpenStreetMap contributors</a>';

/**
 * Leaflet wants its HTML as a string, hence the conversion. `size` is the box that is centred on
 * the point; the face inside may be smaller.
 */
function marker(at: MapPoint, face: unknown, size: number, zIndexOffset: number) {
  const icon = L.divIcon({ html: String(face), className: styles.box, iconSize: [size, size] });
  // The list beside the map is the keyboard's way to a stop.
  return L.marker(at, { icon, zIndexOffset, keyboard: false });
}

const above = (pixels: number): L.TooltipOptions => ({
  direction: 'top',
  offset: [0, -pixels],
  opacity: 0.95,
  className: styles.tooltip,
});

/** Stops closer than some ten metres cover each other on any map. */
const placeOf = ({ lat, lng }: MapPoint) => `${lat.toFixed(4)},${lng.toFixed(4)}`;

function stopMarker(stop: AgentMapStop, here: number, isSelected: boolean, isDimmed: boolean) {
  // The limit itself is not yet big: 80,000 cents give 28 pixels, 80,001 give 32, and no revenue
  // gives 24. A selected stop is 36 whatever it sold.
  const byRevenue = stop.revenueCents > BIG_SALE_CENTS ? 32 : stop.revenueCents > 0 ? 28 : 24;
  const look = cx(styles.stop, isSelected && styles.selected, isDimmed && styles.dimmed);
  const style = `--size: ${isSelected ? 36 : byRevenue}px; --color: ${stop.color}`;
  const count = here > 1 ? html`<i>${here}</i>` : '';
  const face = html`<span class="${look}" style="${style}">${stop.sequence}${count}</span>`;
  const times = formatClockRange(stop.arrivedAt, stop.departedAt);
  // The amount is in whole units, without a currency: 12,345 cents show as 123.
  const tooltip = html`<b>${stop.customerName}</b><br>${times} · ${Math.round(stop.revenueCents / 100)}${here > 1 ? html`<br>${here} stops here` : ''}`;
  // The offsets rank the pins: a selected stop at 500 is lifted above headquarters at 200, and
  // those above other stops at 100.
  return marker(stop, face, 36, isSelected ? 500 : 100).bindTooltip(String(tooltip), above(14));
}

export default function StreetMap(props: AgentMapViewProps) {
  const { routes, visits, hq, selectedVisitId, focusAgentIds, covered } = props;
  const element = useRef<HTMLDivElement>(null);
  const shown = useRef<{ map: L.Map; overlays: L.LayerGroup }>(null);
  const fittedKey = useRef('');
  // A hidden screen loses its map. It comes back where it was left.
  const left = useRef<{ home: string; center: MapPoint; zoom: number }>(null);
  // A string, so that an equal `hq` in a new object does not rebuild the map. Without headquarters
  // it is still a constant.
  const home = `${hq?.lat},${hq?.lng}`;
  // An effect event sees the selection of the latest render, even from a click handler bound by an
  // earlier redraw. A click on the selected stop clears it.
  const select = useEffectEvent((id: string) => props.onSelectVisit(id === selectedVisitId ? null : id));
  const firstCenter = useEffectEvent(() => hq ?? visits[0] ?? ACCRA);

  useEffect(() => {
    const box = element.current;
    if (!box) return;
    // The remembered view counts only for the same headquarters; with others the map starts afresh
    // at zoom 12.
    const view = left.current?.home === home ? left.current : { center: firstCenter(), zoom: 12 };
    const map = L.map(box, { zoomControl: false, preferCanvas: true }).setView(view.center, view.zoom);
    map.attributionControl.setPrefix(false);
    // Until then nobody knows whose tiles this device is to ask for.
    void cloudKnown.then(() => {
      // The promise may settle after this map was removed or replaced, and a layer must not be
      // added to it then.
      if (shown.current?.map !== map) return;
      const tileUrl = getRuntimeConfig().TILE_URL || BUILD_SETTINGS.tileUrl;
      L.tileLayer(tileUrl, { maxZoom: 19, attribution: CREDIT }).addTo(map);
    });
    L.control.zoom({ position: 'bottomright' }).addTo(map);
    shown.current = { map, overlays: L.layerGroup().addTo(map) };

    // Markers shrink as the map zooms out: zoom 12 and above give 1, zoom 10 gives 0.84, zoom 8
    // and below give 0.68.
    const scale = () => box.style.setProperty('--scale', clamp(0.68 + 0.08 * (map.getZoom() - 8), 0.68, 1).toFixed(2));
    const remember = () => {
      left.current = { home, center: map.getCenter(), zoom: map.getZoom() };
    };
    // Called once by hand, since the first view was set before the listener was there.
    scale();
    map.on('zoomend', scale).on('moveend', remember);
    // A box of no width is skipped, as the map would take that for its size.
    const resizes = new ResizeObserver(() => box.clientWidth > 0 && map.invalidateSize());
    resizes.observe(box);
    return () => {
      resizes.disconnect();
      // From here on a late redraw or tile address finds no map and does nothing.
      shown.current = null;
      // A move that is cut short ends here, when the map has no place any more.
      map.off('moveend', remember);
      // The library ends a zoom by a timer that it never clears, and that fails without the map.
      Object.assign(map, { _animatingZoom: false }).remove();
    };
  }, [home]);

  const redraw = useEffectEvent(() => {
    if (!shown.current) return;
    const { map, overlays } = shown.current;
    const isDimmed = (agentId: string) => focusAgentIds.length > 0 && !focusAgentIds.includes(agentId);
    const lines = routes.filter(({ points }) => points.length > 1);
    // The overlays are built anew each time; without this the old pins would remain under the new
    // ones.
    overlays.clearLayers();
    if (hq) {
      const face = html`<span class="${styles.hq}">HQ</span>`;
      overlays.addLayer(marker(hq, face, 42, 200).bindTooltip(String(html`${hq.name}`), above(18)));
    }
    for (const { agentId, color, points } of lines) {
      const stroke = isDimmed(agentId) ? { weight: 3, opacity: 0.25 } : { weight: 5, opacity: 0.85 };
      overlays.addLayer(L.polyline(points, { ...stroke, color, interactive: false }));
    }
    // Pins at the same rounded place show how many share it: latitudes 5.56001 and 5.56003 both
    // become 5.5600.
    const places = Map.groupBy(visits, placeOf);
    for (const stop of visits) {
      const pin = stopMarker(
        stop,
        places.get(placeOf(stop))?.length ?? 1,
        stop.id === selectedVisitId,
        isDimmed(stop.agentId),
      );
      overlays.addLayer(pin.on('click', () => select(stop.id)));
    }

    // A single point gives no area to fit, so one visit without headquarters leaves the view
    // alone.
    const bounds = [...(hq ? [hq] : []), ...lines.flatMap(({ points }) => points), ...visits];
    // Selecting or focusing changes neither the Sales Reps nor the number of visits, so it redraws
    // without moving the map. The key is stored only when a fit is made.
    const key = `${routes.map(({ agentId }) => agentId).sort()}|${visits.length}`;
    if (bounds.length < 2 || key === fittedKey.current) return;
    fittedKey.current = key;
    // The size is measured again first, because the fit is computed from it. With 100 pixels
    // covered at the top, the padding there is 72 + 100 = 172.
    map.invalidateSize().fitBounds(L.latLngBounds(bounds), {
      paddingTopLeft: [MARGIN, MARGIN + (covered?.top ?? 0)],
      paddingBottomRight: [MARGIN, MARGIN + (covered?.bottom ?? 0)],
      maxZoom: 14,
      animate: false,
    });
  });

  // By content: a key typed into the screen's search makes new lists of the same stops.
  const content = JSON.stringify([routes, visits, hq, selectedVisitId, focusAgentIds]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `content` stands for all that is drawn
  useEffect(() => redraw(), [content]);

  return <div ref={element} className={styles.map} />;
}
