/*
 * Builds the two road facades through one shared set of batch operations and sets them on a plain
 * ground. Both calls hand their boxes to the same `batchBox`, so `finishBatches` has to come after
 * the second call.
 */
import { Group, Mesh, MeshStandardMaterial, PlaneGeometry } from 'three';
import { createBuildOperations } from '../../app/src/airports/taoyuan/build-operations';
import { buildT3ConcourseRoadFacade } from '../../app/src/airports/taoyuan/terminals/t3-concourse-facades';
import type { StageScene } from '../model-picture/page';

// The facades on the road side of Terminal 3's two concourses, without the buildings behind them.
export default function facadesStage(): StageScene {
  const airport = new Group();
  const { batchBox, finishBatches } = createBuildOperations(new MeshStandardMaterial());
  const createConcourse = (id: string) => ({ id, kind: 'concourse', center: [0, 0] as [number, number], height: 21.5 });
  // The two points are the ends of the facade in x and z. Both facades are about 660 m long and
  // run almost parallel, 375 m apart in z.
  buildT3ConcourseRoadFacade(airport, [-1069.22, -126.14], [-410.74, -170.98], createConcourse('T3N'), batchBox);
  buildT3ConcourseRoadFacade(airport, [-1043.67, 249], [-385.19, 204.15], createConcourse('T3S'), batchBox);
  finishBatches();
  const ground = new Mesh(new PlaneGeometry(900, 700), new MeshStandardMaterial({ color: 0x8b9088 }));
  ground.rotation.x = -Math.PI / 2;
  // The plane reaches from x = -1177 to -277 and from z = -308 to 392, which takes in both
  // facades.
  ground.position.set(-727, 0, 42);
  airport.add(ground);
  return {
    object: airport,
    views: [
      { name: 'both', position: [-400, 160, 560], target: [-727, 0, 42] },
      { name: 'south', position: [-640, 14, 150], target: [-600, 11, 218] },
      { name: 'south-stair', position: [-500, 10, 170], target: [-470, 9, 210] },
      { name: 'north', position: [-900, 20, -50], target: [-860, 10, -142] },
    ],
    shadowReach: 300,
  };
}
