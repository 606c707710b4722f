import { HOUR_MS } from '#lib/time.ts';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { findDevice, isSameDevice } from '../devices/admission.ts';
import { deviceText } from '../devices/devices.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import { membershipOf } from './access.ts';
import { displayName, leadersOf } from './members.ts';
import { hasEverHadJob, heldBy } from './past-rights.ts';
import { type Place, signInsNear } from './sign-ins.ts';

/** Whoever works on a till can read its id, and name it on a phone of their own: what comes from there counts as the till's. */
const UNDER_ITS_NAME = {
  type: 'other_device',
  subject: 'Sign-ins under the name of another device',
  body: 'These people signed in under the id of one of your devices, but on another phone or browser. It can also be the device itself, if its browsing data was cleared. What they do there counts as done on that device. Please ask them whether they were working on it.',
};

/** Passcodes are typed on other people's tills, where they can be seen. Whoever has one can do all that its owner answers for. */
const FOR_THE_FIRST_TIME = {
  type: 'new_places',
  subject: 'Sign-ins on other devices',
  body: 'These people had never signed in on that device before. Please ask them. If it was somebody else, that person knows their passcode: they should choose a new one at once.',
};

/** Besides those who run the outlet: what is missing of the cash of visits, or of the goods, is asked of them. */
const ANSWER_FOR = ['visits:create', 'inventory:adjust'];

function isTrusted(cloud: Cloud, member: Row<'store_members'>): boolean {
  const { rights } = heldBy(cloud, member)(cloud.now());
  return (
    member.status === 'active' &&
    (RUNS_OUTLET.includes(member.role) || rights.some((right) => ANSWER_FOR.includes(right)))
  );
}

/** Whoever sells goes from till to till. On a phone of somebody else only that person has signed in, who runs no outlet. */
function isTillOfShop(cloud: Cloud, store_id: string, { user_id, device_id }: Place): boolean {
  const others = cloud.db
    .where('sign_ins', { store_id })
    .filter((place) => place.user_id !== user_id && isSameDevice(place.device_id, device_id))
    .flatMap((place) => membershipOf(cloud, store_id, place.user_id) ?? [])
    .filter((member) => hasEverHadJob(cloud, member));
  return others.length > 1 || leadersOf(cloud, store_id).some(({ id }) => others.some((member) => member.id === id));
}

/** Whose passcode it was reads of it too, if they run the outlet, and so do the others. */
function tellOfPlace(cloud: Cloud, signedIn: Place, at = cloud.nowIso()): void {
  const { user_id, store_id, device_id, device_proof } = signedIn;
  const member = store_id && membershipOf(cloud, store_id, user_id);
  if (!member) return;
  const device = device_id ? findDevice(cloud, store_id, device_id) : undefined;
  const known = signInsNear(cloud, user_id, store_id);
  const here = known.filter((place) => isSameDevice(place.device_id, device_id));
  const own = cloud.db.get('device_details', device?.id)?.device_proof;
  const isOther = own && own !== device_proof && !here.some((place) => place.device_proof === device_proof);
  const isNew = known.length > 0 && here.length === 0;
  if (!isOther && !(isNew && (isTrusted(cloud, member) || !isTillOfShop(cloud, store_id, signedIn)))) return;
  const place = (device && deviceText(device)) ?? device_id ?? 'a device without a name';
  const deed = {
    store_id,
    by: user_id,
    ...(isOther ? UNDER_ITS_NAME : FOR_THE_FIRST_TIME),
    at,
    line: `${displayName(cloud, user_id)}, ${isOther ? 'as' : 'on'} ${place}`,
  };
  // Whoever has the passcode of one of them can open that person's messages, and hide this one.
  tellOf(cloud, deed, leadersOf(cloud, store_id));
}

/** Call before a sign-in is noted. A till of an earlier version names itself only in its next request. */
export function tellOfNewPlace(cloud: Cloud, session: Row<'sessions'>): void {
  const { id, user_id, store_id, device_id } = session;
  if (device_id) tellOfPlace(cloud, session);
  else if (store_id)
    gather(cloud, { kind: 'unnamed_places', record_id: `${id}:${store_id}`, store_id, user_id }, HOUR_MS);
}

export function tellOfUnnamedPlaces(cloud: Cloud, { news }: Gathered): void {
  for (const { record_id, store_id, at } of news) {
    const session = cloud.db.get('sessions', record_id.split(':')[0] ?? null);
    if (session && !session.device_id) tellOfPlace(cloud, { ...session, store_id }, at);
  }
}
