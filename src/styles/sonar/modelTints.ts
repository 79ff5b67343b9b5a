import { Cartesian4, Matrix4, Model, PrimitiveCollection, type Scene } from '@cesium/engine';
import { createSonarSweepField, type SonarField } from '../../overlay/sonar/sonarField.ts';
import { applySonarTint, removeSonarTint } from '../../overlay/sonar/sonarTint.ts';

/** A model counts as on the screen up to 5 % beyond its edge. */
const MAX_CLIP = 1.1;

const viewProjection = new Matrix4();
const clip = new Cartesian4();

/** Tints the scene's 3D models, which the shader patch can't reach, by changing their colours. */
export class ModelTints {
  readonly #scene: Scene;
  /** Each tinted model, with the pass that last saw it. */
  readonly #tinted = new Map<Model, number>();
  #pass = 0;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  get count(): number {
    return this.#tinted.size;
  }

  tint(isSweeping: boolean): void {
    const { camera, canvas, primitives } = this.#scene;
    const { clientWidth: width, clientHeight: height } = canvas;
    const field = createSonarSweepField(width, height);
    Matrix4.multiply(camera.frustum.projectionMatrix, camera.viewMatrix, viewProjection);
    this.#pass += 1;
    this.#visit(primitives, field, (x, y) =>
      isSweeping ? field.at(((x + 1) * width) / 2, ((1 - y) * height) / 2) : field.neutral,
    );
    this.#restoreUnseen();
  }

  restore(): void {
    this.#pass += 1;
    this.#restoreUnseen();
  }

  #visit(collection: PrimitiveCollection, field: SonarField, factorAt: (x: number, y: number) => number): void {
    if (collection.isDestroyed() || !collection.show) return;
    for (let index = 0; index < collection.length; index += 1) {
      const member = collection.get(index);
      if (member instanceof PrimitiveCollection) this.#visit(member, field, factorAt);
      if (!(member instanceof Model) || member.isDestroyed() || !member.show || !member.ready) continue;
      Matrix4.multiplyByVector(viewProjection, Matrix4.getColumn(member.modelMatrix, 3, clip), clip);
      const x = clip.x / clip.w;
      const y = clip.y / clip.w;
      if (!(clip.w > 0) || Math.abs(x) > MAX_CLIP || Math.abs(y) > MAX_CLIP) continue;
      this.#tinted.set(member, this.#pass);
      applySonarTint(member, factorAt(x, y), field, { scaleRgb: true });
    }
  }

  #restoreUnseen(): void {
    for (const [model, pass] of this.#tinted) {
      if (pass === this.#pass) continue;
      if (!model.isDestroyed()) removeSonarTint(model);
      this.#tinted.delete(model);
    }
  }
}
