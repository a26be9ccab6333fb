/*
 * Enters an object's handle in the layer's set of members at construction and removes it at
 * destruction, while the layer is still held.
 */
#include "zelk/ha/ha_object.h"

#include "zelk/engine/context.h"
#include "zelk/ha/ha_context.h"

namespace qvx::zelk::ha {

HaObject::HaObject(std::shared_ptr<HaContext> layer, const Site& site)
    : Object(layer->context().shared(), site), layer_(std::move(layer)) {
  layer_->members.add(id);
}

HaObject::~HaObject() { layer_->members.remove(id); }

}  // namespace qvx::zelk::ha
