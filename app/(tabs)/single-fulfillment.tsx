export { SingleFulfillmentPrototype as default } from '#features/orders/trials/single-fulfillment-prototype.tsx';
