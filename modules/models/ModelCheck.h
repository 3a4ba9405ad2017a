// What a model from outside must keep to before it is used: every index leads somewhere.
#pragma once

struct MODEL;

bool IsSound(const MODEL& model);
