export { StockReceiveScreen as default } from '#features/warehouse/receive/stock-receive-screen.tsx';
