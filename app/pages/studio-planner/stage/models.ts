import { Box3, type Object3D, Vector3 } from 'three';
import { FLOOR } from '../plan.ts';

const REFUSALS: Record<number, string> = {
  400: 'This server loads no models from there',
  413: 'The model is larger than 50 MB',
};

const loaded = new Map<string, Promise<Object3D>>();

/** A model by its address; whoever asks again gets the same one. */
export function modelFrom(address: string): Promise<Object3D> {
  const model = loaded.get(address) ?? load(address);
  loaded.set(address, model);
  model.catch(() => loaded.delete(address));
  return model;
}

async function load(address: string): Promise<Object3D> {
  const answer = await fetch(`/api/studio/model-proxy?url=${encodeURIComponent(address)}`).catch(() => null);
  if (!answer) throw new Error('The server is away');
  if (!answer.ok) throw new Error(REFUSALS[answer.status] ?? 'There is no model to be had at this address');
  return onItsFeet(await read(await answer.arrayBuffer()));
}

async function read(file: ArrayBuffer): Promise<Object3D> {
  const [{ GLTFLoader }, { LoadingManager }] = await Promise.all([
    import('three/addons/loaders/GLTFLoader.js'),
    import('three'),
  ]);
  // A model is one file: it makes nobody's browser ask for more.
  const manager = new LoadingManager().setURLModifier((url) => (/^(blob|data):/.test(url) ? url : 'data:,'));
  try {
    return (await new GLTFLoader(manager).parseAsync(file, '')).scene;
  } catch {
    throw new Error('This model can’t be shown. It has to be one file, and not compressed.');
  }
}

/** Its middle over its place, and on the floor. What was made in other units would fill the studio, or not be seen. */
function onItsFeet(model: Object3D): Object3D {
  const size = new Box3().setFromObject(model).getSize(new Vector3()).length();
  if (size > FLOOR || size < 0.05) model.scale.multiplyScalar(2 / (size || 1));
  const { min, max } = new Box3().setFromObject(model);
  model.position.sub(new Vector3((min.x + max.x) / 2, min.y, (min.z + max.z) / 2));
  model.traverse((part) => Object.assign(part, { castShadow: true, receiveShadow: true }));
  return model;
}
